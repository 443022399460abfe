// Fetches the outside programs that tests are judged by, and that are too large to come with every clone.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { root, step } from './steps.mjs';

/** Each by its program's name and its Debian package. */
const peers = [
  { program: 'rg', debian: 'ripgrep' },
  { program: 'fdfind', debian: 'fd-find' },
  { program: 'zsh', debian: 'zsh' },
  { program: 'tree', debian: 'tree' },
  { program: 'vi', debian: 'vim-tiny' },
  { program: 'top', debian: 'procps' },
  { program: 'npm', debian: 'npm' },
  { program: 'setpriv', debian: 'util-linux' },
  { program: 'unzip', debian: 'unzip' },
  { program: 'pdftoppm', debian: 'poppler-utils' },
  { program: 'yt-dlp', debian: 'yt-dlp' },
  { program: 'Xvfb', debian: 'xvfb' },
  { program: 'openbox', debian: 'openbox' },
  { program: 'ffmpeg', debian: 'ffmpeg' },
  { program: 'xdotool', debian: 'xdotool' },
  { program: 'xwininfo', debian: 'x11-utils' },
  { program: 'xprop', debian: 'x11-utils' },
  { program: 'xrandr', debian: 'x11-xserver-utils' },
  { program: 'setxkbmap', debian: 'x11-xkb-utils' },
  { program: 'dbus-daemon', debian: 'dbus-daemon' },
  { program: 'galculator', debian: 'galculator' },
  { program: 'speedcrunch', debian: 'speedcrunch' },
  { program: 'l3afpad', debian: 'l3afpad' },
  { program: 'zenity', debian: 'zenity' },
  { program: 'Xorg', debian: 'xserver-xorg-core' },
  { program: 'python3', debian: 'python3' },
  // They compile and run what Windows is asked through PowerShell.
  { program: 'mcs', debian: 'mono-mcs' },
  { program: 'mono', debian: 'mono-runtime' },
  { program: 'cc', debian: 'gcc' },
  { program: 'pdflatex', debian: 'texlive-latex-base' },
  { program: 'latexmk', debian: 'latexmk' },
  { program: 'pulseaudio', debian: 'pulseaudio' },
  { program: 'parec', debian: 'pulseaudio-utils' },
  { program: 'aubio', debian: 'aubio-tools' },
  { program: 'sox', debian: 'sox' },
  { program: 'fluidsynth', debian: 'fluidsynth' },
  { program: 'midicsv', debian: 'midicsv' },
];

/** What programs need to be read by others, each by one of its files. */
const parts = [
  { file: '/usr/lib/python3/dist-packages/gi/__init__.py', debian: 'python3-gi' },
  { file: '/usr/libexec/at-spi2-registryd', debian: 'at-spi2-core' },
  { file: '/usr/share/doc/gir1.2-atspi-2.0', debian: 'gir1.2-atspi-2.0' },
  { file: '/usr/lib/xorg/modules/drivers/dummy_drv.so', debian: 'xserver-xorg-video-dummy' },
  { file: '/usr/share/doc/libasound2-plugins', debian: 'libasound2-plugins' },
];

/** Servers are only unpacked, into `.peers/servers`: installing them would start services. */
const servers = [
  { file: 'usr/sbin/lighttpd', debian: ['lighttpd', 'lighttpd-mod-webdav'] },
  { file: 'usr/sbin/apache2', debian: ['apache2-bin', 'libapr1', 'libaprutil1'] },
  { file: 'usr/sbin/nginx', debian: ['nginx', 'libnginx-mod-http-dav-ext'] },
  { file: 'usr/bin/rclone', debian: ['rclone'] },
  // For its filter lists. Installed, it would load into every Chromium.
  { file: 'usr/share/chromium/extensions/ublock-origin', debian: ['webext-ublock-origin-chromium'] },
];

/** The tests have this folder on their path, and none of the user's. */
const folder = join(root, '.peers', 'bin');

function find(program) {
  const name = process.platform === 'win32' ? `${program}.exe` : program;
  const places = (process.env.PATH ?? '').split(delimiter).filter((place) => place !== folder);
  return places.map((place) => join(place, name)).find(existsSync);
}

function install(packages) {
  if (process.getuid?.() !== 0 || !find('apt-get')) return;
  console.log(`Installing ${packages.join(', ')} from the system’s packages…`);
  const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  spawnSync('apt-get', ['update'], quiet);
  spawnSync('apt-get', ['install', '-y', '--no-install-recommends', ...packages], quiet);
}

const missing = [...peers.filter(({ program }) => !find(program)), ...parts.filter(({ file }) => !existsSync(file))];
if (missing.length > 0) install(missing.map(({ debian }) => debian));

mkdirSync(folder, { recursive: true });
for (const { program, debian } of peers) {
  const file = find(program);
  if (!file) {
    console.error(
      `${program} is missing. Install it from your system’s packages (Debian: "sudo apt install ${debian}").`,
    );
    process.exitCode = 1;
    continue;
  }
  const link = join(folder, basename(file));
  rmSync(link, { force: true });
  symlinkSync(file, link);
  console.log(`ok    ${program}`);
}

const unpacked = join(root, '.peers', 'servers');

/** With the libraries that the system lacks. */
function unpack(packages) {
  const downloads = join(root, '.peers', 'downloads');
  mkdirSync(downloads, { recursive: true });
  const plan = spawnSync('apt-get', ['install', '-s', '--no-install-recommends', ...packages], { encoding: 'utf8' });
  const libraries = plan.stdout?.match(/(?<=^Inst )lib\S+/gm) ?? [];
  spawnSync('apt-get', ['download', ...new Set([...packages, ...libraries])], { cwd: downloads });
  for (const name of readdirSync(downloads)) spawnSync('dpkg', ['-x', join(downloads, name), unpacked]);
  rmSync(downloads, { recursive: true });
}

const wanted = servers.filter(({ file }) => !existsSync(join(unpacked, file))).flatMap(({ debian }) => debian);
if (wanted.length > 0 && find('apt-get')) {
  if (process.getuid?.() === 0 && missing.length === 0) spawnSync('apt-get', ['update']);
  unpack(wanted);
}
for (const { file } of servers) {
  if (existsSync(join(unpacked, file))) console.log(`ok    ${basename(file)}`);
  else {
    console.error(
      `${basename(file)} could not be fetched; it comes from Debian’s packages. Tests with it are skipped.`,
    );
    process.exitCode = 1;
  }
}

/** The outside coding shells in their tested versions. They stay off the tests' path, and nothing of them runs here. */
const shells = { claude: '@anthropic-ai/claude-code', codex: '@openai/codex' };
const shellsFolder = join('.peers', 'shells');
const readJson = (...path) => JSON.parse(readFileSync(join(root, ...path), 'utf8'));
const compat = readJson('src', 'main', 'corvash', 'catalog', 'compat.json').shells;

function isFetched(id) {
  const manifest = join(shellsFolder, 'node_modules', shells[id], 'package.json');
  return existsSync(join(root, manifest)) && readJson(manifest).version === compat[id].tested;
}

if (!Object.keys(shells).every(isFetched)) {
  const packages = Object.entries(shells).map(([id, name]) => `${name}@${compat[id].tested}`);
  console.log(`Fetching ${packages.join(', ')} (800 MB)…`);
  mkdirSync(join(root, shellsFolder), { recursive: true });
  const plainly = ['--no-save', '--no-package-lock', '--ignore-scripts', '--no-audit', '--no-fund'];
  const { code, output } = await step('npm', ['install', '--prefix', shellsFolder, ...plainly, ...packages]);
  if (code !== 0) console.error(output);
}
for (const [id, name] of Object.entries(shells)) {
  if (isFetched(id)) console.log(`ok    ${id} ${compat[id].tested}`);
  else {
    console.error(`${name} could not be fetched from npm. Tests with it are skipped.`);
    process.exitCode = 1;
  }
}
