import { useScreenToast, type ToastColour } from '@/ui/toast'

const show = useScreenToast({ duration: 2500 })

export const showToast = (message: string, color: ToastColour = 'success'): void => void show(message, color)
