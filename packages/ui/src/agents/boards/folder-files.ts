/**
 * Walks a folder through a lister given by the caller and keeps the promise of each listing by its
 * root. Calls for a root that was walked recently get that same promise, even while the walk still
 * runs.
 */
type Lister = (root: string, folder: string) => Promise<{ name: string; dir: boolean }[] | null | undefined>;

const FRESH = 30_000;
const MOST_FILES = 4000;
const MOST_LEVELS = 8;
const SKIPPED = new Set(['.git', '.venv', 'venv', '__pycache__', 'node_modules']);

const listings = new Map<string, { at: number; files: Promise<string[]> }>();

async function walk(root: string, list: Lister): Promise<string[]> {
  const separator = root.includes('\\') && !root.includes('/') ? '\\' : '/';
  const files: string[] = [];
  const queue = [{ folder: '', level: 0 }];
  // The loop also visits the folders pushed onto `queue` while it runs.
  for (const { folder, level } of queue) {
    if (files.length >= MOST_FILES) break;
    // A folder whose listing fails counts as empty.
    for (const { name, dir } of (await list(root, folder).catch(() => null)) ?? []) {
      const path = folder ? folder + separator + name : name;
      if (!dir) files.push(path);
      else if (level < MOST_LEVELS && !SKIPPED.has(name)) queue.push({ folder: path, level: level + 1 });
    }
  }
  return files;
}

/** The relative paths of the files under a folder, breadth first. Callers share a listing for half a minute. */
export function listFolderFiles(root: string, list: Lister): Promise<string[]> {
  const known = listings.get(root);
  if (known && Date.now() - known.at < FRESH) return known.files;
  const files = walk(root, list);
  listings.set(root, { at: Date.now(), files });
  return files;
}
