/** Stores, caches and the system folders of a home folder. Names with a leading dot are skipped anyway. */
const SKIP_DIRS = new Set(['node_modules', '__pycache__', 'venv', 'Library', '$RECYCLE.BIN', 'AppData']);

/** Entering one makes macOS ask whether the application may read another application's data. */
const LIBRARY_BUNDLE = /\.(photoslibrary|photolibrary|migratedphotolibrary|aplibrary|musiclibrary|tvlibrary)$/i;

const TEMPORARY = /^(thumbs\.db|desktop\.ini)$|~$|\.(swp|tmp|crdownload|part)$/i;

/** Whether a folder of this name is never entered. */
export const skipDir = (name: string): boolean =>
  (name.startsWith('.') && name !== '.') || SKIP_DIRS.has(name) || LIBRARY_BUNDLE.test(name);

/** Whether a path below a project is neither listed nor reported. */
export function skipped(relativePath: string): boolean {
  const names = relativePath.split(/[/\\]/);
  return names.some(skipDir) || TEMPORARY.test(names.at(-1) ?? '');
}

/** Matches the paths without a skipped folder, for a watch that must not even enter those. */
export const ENTERED_FOLDERS = new RegExp(
  `^(?!(.*/)?(\\.[^/]+|${[...SKIP_DIRS].map((name) => RegExp.escape(name)).join('|')})(/|$))`,
  's',
);
