import { readFile } from 'node:fs/promises';
import { addresses, origins, socketPath } from '../server/index.ts';
import { restoringScript } from './page-storage.ts';

let file: string | undefined;
let developing = false;

export function setBridge(path: string, forDevelopers: boolean): void {
  file = path;
  developing = forDevelopers;
}

/**
 * What runs in a page before its own scripts. The connection's token is a local name there, so that neither the
 * page's scripts nor its frames ever see it.
 */
export async function bridgeSource(token: string): Promise<string> {
  const link = {
    socket: `${origins.app.replace('http', 'ws')}${socketPath}${token}`,
    addresses,
    developing,
  };
  const script = file ? await readFile(file, 'utf8') : '';
  return `(() => {
if (window !== window.top || location.origin !== ${JSON.stringify(origins.app)}) return;
${await restoringScript()}
const lumivaneLink = ${JSON.stringify(link)};
${script}
})();`;
}
