/** Chromium doesn't tell every folder from a file without a type, but it never reads one. */
const isFolder = (file: File): Promise<boolean> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => false,
      ({ name }) => name === 'NotFoundError',
    );

/** What was dropped, without its folders. Call it while the drop is handled, since its files are gone afterwards. */
export async function droppedFiles({ items }: DataTransfer): Promise<{ files: File[]; hasFolder: boolean }> {
  const dropped = [...items].flatMap((item) => {
    const file = item.getAsFile();
    return file ? [{ file, known: item.webkitGetAsEntry()?.isDirectory ?? (file.type ? false : undefined) }] : [];
  });
  const folders = await Promise.all(dropped.map(({ file, known }) => known ?? isFolder(file)));
  return { files: dropped.flatMap(({ file }, at) => (folders[at] ? [] : [file])), hasFolder: folders.includes(true) };
}
