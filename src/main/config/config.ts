import { readFileSync } from 'node:fs';

/** The record in `config.json`. Each feature owns its keys; those it does not know stay as they are. */
export interface Config {
  vaultPath?: string;
  lightsY?: number;
  [key: string]: unknown;
}

interface Saving {
  saveFileNow(path: string, text: string, options: { mode: number }): void;
  setAside(path: string): void;
}

/** Null when there is no file. */
function read(path: string): Config | null | 'unreadable' {
  try {
    const record: unknown = JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''));
    return typeof record === 'object' && record !== null && !Array.isArray(record) ? (record as Config) : 'unreadable';
  } catch (error) {
    return (error as { code?: string }).code === 'ENOENT' ? null : 'unreadable';
  }
}

/** Files that could not be read when somebody last asked, as while another program holds them. */
const missed = new Set<string>();

export const readConfig = (path: string): Config => {
  const record = read(path);
  if (record === 'unreadable') missed.add(path);
  else missed.delete(path);
  if (record === null || record === 'unreadable') return {};
  // Nothing would open without the library.
  if (typeof record.vaultPath !== 'string') delete record.vaultPath;
  return record;
};

export function writeConfig(path: string, record: Config, { saveFileNow, setAside }: Saving): void {
  const present = read(path);
  if (present === 'unreadable') setAside(path);
  // Whoever made this record then knew nothing of the others.
  const others = missed.delete(path) && present !== 'unreadable' ? present : null;
  // The variables and headers of MCP servers often hold keys.
  saveFileNow(path, JSON.stringify({ ...others, ...record }, null, 2), { mode: 0o600 });
}
