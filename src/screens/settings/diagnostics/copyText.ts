/** Browsers from before the clipboard's own interface copy what is selected in a field. */
function copyFromField(text: string): void {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.style.position = 'fixed'
  field.style.opacity = '0'
  document.body.append(field)
  try {
    field.select()
    if (!document.execCommand('copy')) throw new Error('The browser refused.')
  } finally {
    field.remove()
  }
}

/** Copies a text and tells by which way; throws when neither works. */
export async function copyText(text: string): Promise<'clipboard' | 'field'> {
  if (navigator.clipboard?.writeText) {
    await navigator.clipboard.writeText(text)
    return 'clipboard'
  }
  copyFromField(text)
  return 'field'
}
