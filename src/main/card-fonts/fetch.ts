import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import spawn from 'cross-spawn';
import { commandEnvironment, programFile, which } from '../commands/index.ts';

const VERSION = '5.3.0';
const FILE = /^(literata|lxgw-wenkai|klee-one|nanum-myeongjo|pt-serif)-[a-z\d-]+-\d{3}-normal\.woff2$/;
const OFFLINE = /\b(?:ENOTFOUND|EAI_AGAIN|ECONN\w+|ENET\w+|EHOSTUNREACH|ETIMEDOUT|ENOTCACHED)\b/;

/** Installs a font's package into the folder, by the same npm that installs the application. */
async function install(name: string, folder: string): Promise<void> {
  await writeFile(join(folder, 'package.json'), '{}');
  const quiet = ['--ignore-scripts', '--no-audit', '--no-fund', '--no-save', '--loglevel=error'];
  const patience = ['--fetch-retries=1', '--fetch-retry-mintimeout=1000'];
  const env = commandEnvironment();
  const args = ['install', ...quiet, ...patience, `@fontsource/${name}@${VERSION}`];
  const child = spawn(which('npm', []) ?? programFile('npm', env), args, {
    cwd: folder,
    env,
    stdio: ['ignore', 'ignore', 'pipe'],
    windowsHide: true,
  });
  let said = '';
  child.stderr?.on('data', (text) => {
    said += text;
  });
  const code = await new Promise<number | null>((resolve, reject) => {
    child.on('error', () => reject(new Error(tx('下载字体要用 npm，这台电脑上没有找到它')))).on('close', resolve);
  });
  if (code === 0) return;
  if (OFFLINE.test(said)) throw new Error(tx('连不上下载站，请检查网络'));
  throw new Error(tx('下载字体失败（{code}）', { code: /\bcode (\w+)/.exec(said)?.[1] ?? String(code) }));
}

/** The files of one font, from its package. */
export async function fetchFonts(files: string[]): Promise<Uint8Array[]> {
  const names = new Set(files.map((file) => FILE.exec(file)?.[1]));
  const [name] = names;
  if (names.size !== 1 || name === undefined) throw new Error(`No card font has the files ${files.join(', ')}`);
  const folder = await mkdtemp(join(tmpdir(), 'lumivane-font-'));
  try {
    await install(name, folder);
    const installed = join(folder, 'node_modules', '@fontsource', name, 'files');
    return await Promise.all(files.map((file) => readFile(join(installed, file))));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
