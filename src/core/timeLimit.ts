/** Gives up on an answer that takes too long. The work itself goes on, and its late answer is ignored. */
export async function withTimeout<Answer>(
  work: Promise<Answer>,
  limitMs: number,
  label = 'operation',
): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const expiry = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${label} timed out after ${limitMs}ms`)), limitMs)
  })
  try {
    return await Promise.race([work, expiry])
  } finally {
    clearTimeout(timer)
  }
}
