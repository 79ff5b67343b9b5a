/** For calls that can't be cancelled and may never answer, such as those to USB devices. */
export async function withTimeout<T>(promise: Promise<T>, timeoutMs: number, text: string): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(Object.assign(new Error(text), { name: 'TimeoutError' })), timeoutMs);
  });
  try {
    return await Promise.race([promise, late]);
  } finally {
    clearTimeout(timer);
  }
}
