/** Moves a file or folder to the system's trash; rejects when it can't. */
export async function moveToTrash(path: string): Promise<void> {
  const { default: trash } = await import('trash');
  await trash(path, { glob: false });
}
