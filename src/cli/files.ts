// What the command keeps in, and reads from, the application's data folder.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { extTokenFile, extToolsCache, type ToolsCache } from '../agent-socket/index.ts';

export function readToken(client: string): string | undefined {
  try {
    return readFileSync(extTokenFile(client), 'utf8').trim() || undefined;
  } catch {
    return undefined;
  }
}

export function forgetToken(client: string): void {
  try {
    rmSync(extTokenFile(client), { force: true });
  } catch {
    // The application refuses the token anyway.
  }
}

export function storeToken(client: string, token: string): void {
  const file = extTokenFile(client);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  // A file that exists would keep its mode.
  forgetToken(client);
  writeFileSync(file, token, { mode: 0o600 });
}

/** The tools as of the application's last start. */
export function readToolsCache(): Omit<ToolsCache, 'v'> {
  try {
    const { tools, instructions } = JSON.parse(readFileSync(extToolsCache(), 'utf8'));
    return { tools: Array.isArray(tools) ? tools : [], ...(typeof instructions === 'string' && { instructions }) };
  } catch {
    return { tools: [] };
  }
}
