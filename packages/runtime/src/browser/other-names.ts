// A Chromium that its makers or a distribution have named otherwise is among the desktop's programs for web addresses.
import { existsSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';

type Environment = Record<string, string | undefined>;

/** Every Chromium has this beside its program, and so has an application that is built on one. */
const isFolderOfChromium = (folder: string) =>
  existsSync(join(folder, 'resources.pak')) &&
  !['app', 'app.asar'].some((name) => existsSync(join(folder, 'resources', name)));

/** The program itself, or a script that starts it from a folder of the same name. */
const isChromium = (program: string) =>
  [dirname(program), ...['/usr/lib', '/usr/lib64', '/opt'].map((root) => join(root, basename(program)))].some(
    isFolderOfChromium,
  );

function programIn(entry: string): string | undefined {
  const text = readFileSync(entry, 'utf8');
  if (!/^MimeType=.*x-scheme-handler\/https/m.test(text)) return undefined;
  const [, quoted, plain] = /^Exec=(?:"([^"]+)"|(\S+))/m.exec(text) ?? [];
  return quoted ?? plain;
}

export function* namedOtherwise(env: Environment, onPath: (name: string) => string | undefined): Generator<string> {
  const own = env.XDG_DATA_HOME || join(env.HOME ?? homedir(), '.local/share');
  const shared = (env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':');
  for (const folder of [own, ...shared].map((data) => join(data, 'applications')))
    for (const name of existsSync(folder) ? readdirSync(folder) : []) {
      if (!name.endsWith('.desktop')) continue;
      try {
        const named = programIn(join(folder, name));
        const program = named?.startsWith('/') ? named : named && onPath(named);
        if (program && statSync(program).isFile() && isChromium(realpathSync(program))) yield program;
      } catch {
        // An entry may outlive its program.
      }
    }
}
