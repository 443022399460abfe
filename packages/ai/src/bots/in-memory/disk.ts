/**
 * Files that outlive the process that wrote them. `gate` stands before every operation: what it throws is the disk's
 * failure, and where it never resolves the process has died.
 */
export function createMemoryDisk() {
  const files = new Map<string, string>();
  let gate = async (_operation: 'read' | 'write', _path: string): Promise<void> => {};

  return {
    files,
    guard(next: typeof gate): void {
      gate = next;
    },
    /** The disk as one process sees it: after its death nothing more reaches the files. */
    open() {
      const through = gate;
      return {
        async read<Value>(path: string): Promise<Value | null> {
          await through('read', path);
          const text = files.get(path);
          return text === undefined ? null : (JSON.parse(text) as Value);
        },
        async write(path: string, value: unknown): Promise<void> {
          const text = JSON.stringify(value);
          await through('write', path);
          files.set(path, text);
        },
        async append(path: string, lines: unknown[]): Promise<void> {
          const text = lines.map((line) => JSON.stringify(line)).join(',');
          await through('write', path);
          const old = files.get(path)?.slice(1, -1);
          files.set(path, `[${old ? `${old},` : ''}${text}]`);
        },
        async remove(path: string): Promise<void> {
          await through('write', path);
          for (const file of files.keys()) if (file === path || file.startsWith(`${path}/`)) files.delete(file);
        },
        /** Without those that can't be read. */
        async under<Value>(folder: string): Promise<Value[]> {
          await through('read', folder);
          const found = [...files].filter(([path]) => path.startsWith(`${folder}/`));
          const read = async ([path, text]: (typeof found)[number]) => {
            await through('read', path);
            return JSON.parse(text) as Value;
          };
          return (await Promise.allSettled(found.map(read))).flatMap((one) =>
            one.status === 'fulfilled' ? [one.value] : [],
          );
        },
      };
    },
  };
}

export type MemoryDisk = ReturnType<typeof createMemoryDisk>;
export type OpenDisk = ReturnType<MemoryDisk['open']>;
