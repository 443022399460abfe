// Entry of every npm script: makes the machine ready, then runs the task with the project's own Node.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeLists } from './lists.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const [task, ...rest] = process.argv.slice(2);

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options });
  if (result.error) throw result.error;
  return result.status ?? 1;
}

function installPackages() {
  const stamp = join(root, 'node_modules', '.installed');
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return;
  const first = !existsSync(join(root, 'node_modules', '.package-lock.json'));
  console.log(first ? 'Installing packages, which can take a few minutes…' : 'Bringing the packages up to date…');
  const windows = process.platform === 'win32';
  // Later installs only change what differs: "ci" would first delete every package, also under a running instance.
  const install = first ? ['ci'] : ['install', '--no-save'];
  const quiet = ['--no-audit', '--no-fund', '--loglevel=error'];
  const status = run(windows ? 'npm.cmd' : 'npm', [...install, ...quiet], { shell: windows });
  if (status !== 0) process.exit(status);
  writeFileSync(stamp, lock);
}

const browsers = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
const onPath = (name) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => {
    const file = join(folder, name);
    return existsSync(file) && statSync(file).isFile();
  });

/** Debian's package where this process may install it; elsewhere a word on what to do. */
function installBrowser() {
  if (process.env.KQ_CHROMIUM || process.platform !== 'linux' || browsers.some(onPath)) return;
  if (process.getuid?.() === 0 && onPath('apt-get')) {
    console.log('Installing Chromium from the system’s packages…');
    const quiet = {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    };
    run('apt-get', ['update'], quiet);
    const packages = ['chromium', 'fonts-noto-cjk'];
    if (run('apt-get', ['install', '-y', '--no-install-recommends', ...packages], quiet) === 0) return;
  }
  console.error(
    'Lumivane needs Chromium. Install it from your system’s packages (Debian, Ubuntu: "sudo apt install chromium") or set KQ_CHROMIUM to its program file.',
  );
  process.exit(1);
}

installPackages();
writeLists();
if (['start', 'dev', 'test', 'bench', 'sessions'].includes(task)) installBrowser();

const node = join(root, 'node_modules', 'node', 'bin', process.platform === 'win32' ? 'node.exe' : 'node');
if (!existsSync(node) && Number.parseInt(process.versions.node, 10) < 24) {
  console.error(
    'Node 24 is missing. "npm rebuild node --ignore-scripts=false" puts the project\'s own copy in its place.',
  );
  process.exit(1);
}
const job = spawn(existsSync(node) ? node : process.execPath, [join(root, 'scripts', `${task}.mjs`), ...rest], {
  cwd: root,
  stdio: 'inherit',
  env: {
    ...process.env,
    PATH: [join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter),
    // Halves the time that it takes to load the sources.
    NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node'),
  },
});
job.on('exit', (code) => process.exit(code ?? 1));
// A terminal tells the job itself; this waits for it.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => job.kill());
// Whoever ends npm reaches only the shell between, which does not pass it on.
const shell = process.ppid;
setInterval(() => process.ppid === shell || job.kill(), 500);
