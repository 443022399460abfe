/** One part of a long walk. When it fails, its name stands before the error. */
export async function step<T>(name: string, act: () => Promise<T>): Promise<T> {
  try {
    return await act();
  } catch (error) {
    if (error instanceof Error) {
      const { message, stack } = error;
      error.message = `${name}: ${message}`;
      error.stack = stack?.replace(message, () => error.message);
    }
    throw error;
  }
}
