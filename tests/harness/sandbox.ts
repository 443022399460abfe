import { lstatSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '../../packages/runtime/src/browser/find.ts';
import { createEnvironment, type Environment } from './environment.ts';
import { inProject } from './project.ts';
import { currentScope } from './scope.ts';

/** Contents by their paths from the sandbox's root, such as `home/notes.md` or `data/Library/Set/cards/a.md`. */
export type Files = Record<string, string | Uint8Array>;

/** All of a machine that an application under test gets to see. */
export interface Sandbox {
  root: string;
  home: string;
  /** The application's data folder. */
  data: string;
  library: string;
  env: Environment;
  path(...fromRoot: string[]): string;
  write(files: Files): void;
  /** Puts programs on the path by name: each an absolute path, or the text of a script that begins with `#!`. */
  install(programs: Record<string, string>): void;
  remove(): Promise<void>;
}

/** The device's memory of the project folders that a person has chosen. */
const CHOSEN_FOLDERS = 'chosen-folders.json';

const standing = new Set<string>();
const removeFolder = (root: string) => rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
process.on('exit', () => standing.forEach(removeFolder));

/** A sandbox that is removed with the test, or the script, that asked for it. */
export function createSandbox(): Sandbox {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'kq-')));
  const path = (...fromRoot: string[]) => join(root, ...fromRoot);
  const data = path('data');
  mkdirSync(data);
  // The folders of a test's chats count as chosen by its user.
  writeFileSync(
    join(data, CHOSEN_FOLDERS),
    JSON.stringify({ folders: [tmpdir(), homedir()].map((folder) => realpathSync(folder)), earlier: [] }),
  );
  standing.add(root);
  const sandbox: Sandbox = {
    root,
    home: path('home'),
    data,
    library: join(data, 'Library'),
    env: {
      ...createEnvironment(root),
      KQ_USER_DATA: data,
      NODE_OPTIONS: `--import=${new URL('offline.mjs', import.meta.url)}`,
      KQ_WINDOW_QUIET: '1',
      KQ_CLI_BIN_DIR: path('bin'),
      KQ_CHROMIUM: findBrowser(),
      NODE_COMPILE_CACHE: inProject('node_modules/.cache/node'),
    },
    path,
    write(files) {
      for (const [file, content] of Object.entries(files)) {
        mkdirSync(dirname(path(file)), { recursive: true });
        writeFileSync(path(file), content);
      }
    },
    install(programs) {
      for (const [name, program] of Object.entries(programs)) {
        const file = path('bin', name);
        rmSync(file, { force: true });
        if (isAbsolute(program)) symlinkSync(program, file);
        else writeFileSync(file, program, { mode: 0o755 });
      }
    },
    async remove() {
      await browserGone(sandbox);
      removeFolder(root);
      standing.delete(root);
    },
  };
  currentScope().resources.defer(sandbox.remove);
  return sandbox;
}

/** The browser of a killed application still writes for a moment. */
export async function browserGone({ data }: Sandbox): Promise<void> {
  const runs = () => lstatSync(join(data, 'browser/SingletonLock'), { throwIfNoEntry: false });
  for (let tries = 0; runs() && tries < 200; tries++) await sleep(25);
}
