import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { keyStorage, onKde, openKeyring } from '../keychain/index.ts';

/** How the browser marks what only the keychain can open. */
const SEALED = `substr(encrypted_value, 1, 3) = CAST('v11' AS BLOB)`;

/** Milliseconds, for a browser that has just ended. */
const PATIENCE = 1000;

/**
 * The browser deletes each sign-in that it can't read. So those that it has sealed wait in a copy while the keychain is
 * away. `open` is told whether there are any, and gives whether they can be read; so does the result.
 */
export async function keepSealed(profile: string, open: (isNeeded: boolean) => Promise<boolean>): Promise<boolean> {
  const cookies = join(profile, 'Default', 'Cookies');
  const copy = `${cookies}.sealed`;
  if (!existsSync(cookies)) return open(false);
  const { DatabaseSync } = await import('node:sqlite');
  const database = new DatabaseSync(cookies, { timeout: PATIENCE });
  try {
    if (existsSync(copy)) {
      database.prepare('ATTACH ? AS kept').run(copy);
      // A browser that was updated meanwhile may have other columns.
      const columns = database
        .prepare(
          `SELECT group_concat(name) AS shared FROM pragma_table_info('cookies', 'main')
           WHERE name IN (SELECT name FROM pragma_table_info('cookies', 'kept'))`,
        )
        .get()?.shared;
      // What a site has set anew since then stays.
      database.exec(
        `INSERT OR IGNORE INTO cookies (${columns}) SELECT ${columns} FROM kept.cookies WHERE ${SEALED}; DETACH kept`,
      );
      rmSync(copy);
    }
    const isNeeded = database.prepare(`SELECT 1 FROM cookies WHERE ${SEALED} LIMIT 1`).get() !== undefined;
    const isOpen = await open(isNeeded);
    if (isNeeded && !isOpen) database.prepare('VACUUM INTO ?').run(copy);
    return isOpen;
  } finally {
    database.close();
  }
}

/** Refused once, the keychain is not asked for at each page. */
let wasRefused = false;

async function openKeychain(isNeeded: boolean): Promise<boolean> {
  if ((await keyStorage()) !== 'keychain') return false;
  // KDE's has a place of its own for browsers, and asks by itself.
  if (onKde()) return true;
  const isOpen = await openKeyring(isNeeded && !wasRefused);
  wasRefused = !isOpen && (isNeeded || wasRefused);
  return isOpen;
}

/** The browser's flags for where the key to its sign-ins lies. The folder of each profile is closed to other users. */
export async function protectSignIns(profile: string): Promise<string[]> {
  const withoutKeychain = ['--password-store=basic', '--use-mock-keychain'];
  // On macOS the key belongs to the user's own browser, and the system would ask for a password at the first page.
  if (process.platform === 'darwin') return withoutKeychain;
  if (process.platform !== 'linux') return (await keyStorage()) === 'keychain' ? [] : withoutKeychain;
  const isOpen = await keepSealed(profile, openKeychain).catch((error) => {
    console.error('The sign-ins of web pages could not be looked at:', error.message);
    return openKeychain(true);
  });
  if (!isOpen) return withoutKeychain;
  return onKde() ? [] : ['--password-store=gnome-libsecret'];
}
