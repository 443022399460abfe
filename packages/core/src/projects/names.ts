const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/;

/** One folder name that every system accepts: "Hello World" gives `hello-world`. */
export function projectFolderName(name: string): string {
  const words = name.toLowerCase().replace(/[^\p{L}\p{M}\p{N}_.]+/gu, '-');
  const folder = [...words]
    .slice(0, 60)
    .join('')
    .replace(/^[-.]+|[-.]+$/g, '');
  return WINDOWS_DEVICE.test(folder) ? `project-${folder}` : folder || 'project';
}

/** The name for the n-th folder that is to be called so. */
export const numberedFolder = (name: string, count: number): string => (count === 1 ? name : `${name}-${count}`);

/** The last part of a clone address, fit to name a folder. */
export function repositoryName(url: string): string {
  const path = url.replace(/[?#].*$/s, '').replace(/\/*(?:\.git)?\/*$/, '');
  const last = path.split(/[/\\:@]/).at(-1) ?? '';
  return /^\.*$/.test(last) ? 'repository' : last;
}

/** What a folder is called, by its path on any system. */
export const folderName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** Whether the folder was made for one chat that had no project. */
export const isQuickFolder = (path: string): boolean => /[\\/]\.vibe[\\/]files[\\/][^\\/]+$/.test(path);
