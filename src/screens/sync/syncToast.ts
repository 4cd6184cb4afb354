/*
 * Shows a short message for three seconds, as a success unless told otherwise.
 */
import { useScreenToast, type ToastColour } from '@/ui/toast'

const show = useScreenToast({ duration: 3000 })

export const showToast = (message: string, color: ToastColour = 'success'): void => void show(message, color)
