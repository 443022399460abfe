// Entry of every npm script: makes the machine ready, then runs the task with the project's own Node.
import { spawn, spawnSync } from 'node:child_process';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { connect, createServer } from 'node:net';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeLists } from './lists.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const [task, ...rest] = process.argv.slice(2);
/** Older ones lack what the application calls. */
const hasNewNode = Number.parseInt(process.versions.node, 10) >= 24;
const GIGABYTE = 1024 ** 3;
const windows = process.platform === 'win32';

let job;
let interrupted = false;

/** Runs one program to its end and gives its exit code. */
function run(command, args, options = {}) {
  // Started from no terminal, as after an update, it needs no window of one on Windows either.
  const windowsHide = !process.stdout.isTTY;
  job = spawn(command, args, { cwd: root, stdio: 'inherit', windowsHide, ...options });
  return new Promise((resolve, reject) => job.on('error', reject).on('close', (code) => resolve(code ?? 1)));
}

// A terminal tells the job itself; this waits for it.
process.on('SIGINT', () => {
  interrupted = true;
});
process.on('SIGTERM', () => job?.kill());
// Whoever ends npm reaches only the shell between, which does not pass it on.
const shell = process.ppid;
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === shell || job?.kill(), 500).unref();

/** The project's own Node, from the package for this system. */
function ownNode() {
  const system = windows ? 'win' : process.platform;
  const name = `node-${system}-${process.arch}`.replace('node-darwin-arm', 'node-bin-darwin-arm');
  const file = join(root, 'node_modules', name, 'bin', windows ? 'node.exe' : 'node');
  return existsSync(file) ? file : undefined;
}

function freeSpace() {
  const { bavail, bsize } = statfsSync(root);
  return bavail * bsize;
}

function stop(message) {
  console.error(message);
  process.exit(1);
}

/** Windows runs it by a shell, which takes one line. */
const npm = (args, options) =>
  windows ? run(['npm.cmd', ...args].join(' '), [], { shell: true, ...options }) : run('npm', args, options);

/** By itself npm waits for minutes before it says so. */
async function isOffline() {
  const asked = npm(['ping', '--fetch-retries=0', '--fetch-timeout=15000'], { stdio: ['ignore', 'ignore', 'pipe'] });
  let said = '';
  job.stderr.on('data', (text) => {
    said += text;
  });
  await asked;
  return /EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ENETUNREACH|EHOSTUNREACH|TIMEDOUT|TIMEOUT/.test(said);
}

/** Relative, since the address of a socket has to be short. The system gives it up with the process that holds it. */
const door = windows ? `\\\\.\\pipe\\lumivane ${root.replaceAll('\\', '/')}` : '.installing';

/** Resolves when the process that holds the door has given it up, or with an error's code when it can't be reached. */
function waitForOther() {
  return new Promise((resolve) => {
    let isReached = false;
    const other = connect(door, () => {
      isReached = true;
      console.log('Another start is installing the packages. Waiting for it…');
      process.once('SIGINT', () => other.destroy());
    });
    other.on('error', ({ code }) => !isReached && resolve(code));
    other.on('close', () => resolve());
    other.resume();
  });
}

/** Resolves when no other start installs packages here: they would take each other's away. The result lets the next one. */
async function takeTurn() {
  process.chdir(root);
  for (;;) {
    const waiting = [];
    const server = createServer((socket) => waiting.push(socket.on('error', () => {})));
    const fault = await new Promise((resolve) => server.on('error', resolve).listen(door, resolve));
    if (fault?.code !== 'EADDRINUSE') {
      // A file stands for it, which an end in between would leave behind.
      process.on('exit', () => server.listening && !windows && rmSync(door, { force: true }));
      return () => {
        server.close();
        for (const socket of waiting) socket.destroy();
      };
    }
    const refusal = await waitForOther();
    if (interrupted) process.exit(130);
    // Left by one that was killed.
    if (refusal === 'ECONNREFUSED') rmSync(door, { force: true });
    else if (refusal && refusal !== 'ENOENT') return () => {};
  }
}

const stamp = join(root, 'node_modules', '.installed');
const system = `${process.platform} ${process.arch}\n`;

async function preparePackages() {
  const wanted = system + readFileSync(join(root, 'package-lock.json'), 'utf8');
  const isDone = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted;
  if (isDone()) return;
  const giveTurn = await takeTurn();
  if (!isDone()) await installPackages(wanted);
  giveTurn();
}

/** A folder may come from another computer, by a stick or a cloud drive. Most packages are for one system only. */
function isForOther() {
  const text = existsSync(stamp) ? readFileSync(stamp, 'utf8') : '';
  // Older ones don't name the system.
  return text.startsWith('{') ? !ownNode() : text !== '' && !text.startsWith(system);
}

/** Windows replaces no program that runs, as the project's Node does here; but it lets it be moved. */
function freeOwnNode() {
  const own = ownNode();
  if (!windows || !own) return;
  const aside = join(root, 'dist', 'replaced-node');
  try {
    // What has ended meanwhile can be deleted.
    rmSync(aside, { recursive: true, force: true });
  } catch {}
  try {
    mkdirSync(aside, { recursive: true });
    const [copy, former] = ['new', process.pid].map((name) => join(aside, `${name}.exe`));
    copyFileSync(own, copy);
    renameSync(own, former);
    renameSync(copy, own);
  } catch (error) {
    console.error(error.message);
  }
}

async function installPackages(wanted) {
  const first = isForOther() || !existsSync(join(root, 'node_modules', '.package-lock.json'));
  const noRoom = `The disk that holds ${root} is full: the packages need 2.5 GB. Make room, then try again.`;
  if (first && freeSpace() < GIGABYTE) stop(noRoom);
  console.log(first ? 'Installing packages, which can take a few minutes…' : 'Bringing the packages up to date…');
  const offline = await isOffline();
  if (interrupted) process.exit(130);
  // Later installs only change what differs: "ci" would first delete every package, also under a running instance.
  const install = first ? ['ci'] : ['install', '--no-save'];
  // The pages are built here, whatever a server's surroundings say about packages for development.
  const all = ['--include=dev', '--include=optional'];
  const quiet = ['--no-audit', '--no-fund', '--loglevel=error', ...(offline ? ['--offline'] : [])];
  // A first install begins anew next time. What an update leaves half done nobody would notice: npm has to undo it.
  const interrupt = () =>
    first && !windows ? job.kill('SIGKILL') : console.log('\nnpm undoes what it has begun, which can take minutes…');
  process.once('SIGINT', interrupt);
  freeOwnNode();
  const status = await npm([...install, ...all, ...quiet]);
  process.off('SIGINT', interrupt);
  if (interrupted) process.exit(130);
  if (status !== 0 && freeSpace() < GIGABYTE / 10) stop(noRoom);
  if (status !== 0 && offline)
    stop('The packages could not be installed: there is no network. Connect, then try again.');
  if (status !== 0) {
    const running = windows && !first ? ' If Lumivane is still running, quit it first, also in the tray.' : '';
    stop(`The packages could not be installed. This needs a network and 2.5 GB of room. Then try again.${running}`);
  }
  // Without either Node the next start tries again.
  if (!ownNode() && !hasNewNode) return;
  // A new file: copies of this folder that share its files by hard links would else pass for up to date.
  rmSync(stamp, { force: true });
  writeFileSync(stamp, wanted);
}

const onPath = (name) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => {
    const file = join(folder, name);
    return existsSync(file) && statSync(file).isFile();
  });

/** Installs Debian's packages where this process may; false where it can't. */
async function installFromSystem(...packages) {
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || !onPath('apt-get')) return false;
  console.log(`Installing ${packages.join(', ')} from the system’s packages…`);
  const quiet = {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  };
  await run('apt-get', ['update'], quiet);
  return (await run('apt-get', ['install', '-y', '--no-install-recommends', ...packages], quiet)) === 0;
}

const browsers = {
  linux: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'],
  darwin: ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Vivaldi'],
};

/** Windows always brings one. */
async function hasBrowser() {
  const names = browsers[process.platform];
  if (process.env.KQ_CHROMIUM || !names || names.some(onPath)) return true;
  const folders = ['/Applications', join(homedir(), 'Applications')];
  if (names.some((name) => folders.some((folder) => existsSync(join(folder, `${name}.app`))))) return true;
  // The application itself finds more, but not every Node can read its sources.
  return import('../packages/runtime/src/browser/find.ts')
    .then(({ findBrowser }) => Boolean(findBrowser()))
    .catch(() => false);
}

async function prepareBrowser() {
  if ((await hasBrowser()) || (await installFromSystem('chromium', 'fonts-noto-cjk'))) return;
  const linux = process.platform === 'linux' ? ', or Chromium from your system’s packages' : '';
  stop(
    `Lumivane shows its windows with a browser that is installed, and found none that it can use. Install Google Chrome (https://www.google.com/chrome) or Microsoft Edge (https://www.microsoft.com/edge)${linux}, then try again. If you have one in an unusual place, set KQ_CHROMIUM to its program file.`,
  );
}

/** What keeps a Node from starting; nothing when it starts. */
function faultOf(node) {
  const { status, error, stderr } = spawnSync(node, ['--version'], { encoding: 'utf8', windowsHide: true });
  return status === 0 ? undefined : error?.message || stderr.trim() || `it ended with ${status}`;
}

/** The project's own Node, or the user's where that can't start: on an old system, or on one that lacks a library. */
async function findNode() {
  const own = ownNode();
  let fault = own && faultOf(own);
  const [library] = /libatomic\.so\.1/.exec(fault) ?? [];
  if (library && (await installFromSystem('libatomic1'))) fault = faultOf(own);
  if (own && !fault) return own;
  if (hasNewNode) return process.execPath;
  if (!own)
    stop(
      `Lumivane needs Node.js 24 or later. Its own copy is missing, and yours is ${process.version}. Install a newer one from https://nodejs.org, then try again.`,
    );
  const needs = {
    darwin: 'It needs macOS 13.5 or later. ',
    linux: library && 'Install the library (Debian, Ubuntu: "sudo apt install libatomic1"). ',
  };
  stop(
    `Lumivane’s own Node.js can't start: ${fault}\n${needs[process.platform] || ''}Or install Node.js 24 or later from https://nodejs.org, then try again.`,
  );
}

if (['start', 'dev', 'test', 'peerless-tests', 'peers', 'bench', 'sessions'].includes(task)) await prepareBrowser();
if (interrupted) process.exit(130);
await preparePackages();
writeLists();
const node = await findNode();
if (interrupted) process.exit(130);

const env = {
  ...process.env,
  // The tools start whichever Node comes first. Not every npm links the project's own among them.
  PATH: [dirname(node), join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter),
  // Halves the time that it takes to load the sources.
  NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node'),
};
process.exit(await run(node, [join(root, 'scripts', `${task}.mjs`), ...rest], { env }));
