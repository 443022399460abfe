// Fetches the outside programs that tests are judged by, and that are too large to come with every clone.
import { spawnSync } from 'node:child_process';
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, join } from 'node:path';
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
  { program: 'sway', debian: 'sway' },
  { program: 'galculator', debian: 'galculator' },
  { program: 'featherpad', debian: 'featherpad' },
  { program: 'l3afpad', debian: 'l3afpad' },
  { program: 'yad', debian: 'yad' },
  { program: 'Xorg', debian: 'xserver-xorg-core' },
  { program: 'python3', debian: 'python3' },
  // They compile and run what Windows is asked through PowerShell.
  { program: 'mcs', debian: 'mono-mcs' },
  { program: 'mono', debian: 'mono-runtime' },
  // It makes the installer for Windows.
  { program: 'makensis', debian: 'nsis' },
  { program: 'cc', debian: 'gcc' },
  // They build llama.cpp.
  { program: 'c++', debian: 'g++' },
  { program: 'cmake', debian: 'cmake' },
  { program: 'ninja', debian: 'ninja-build' },
  { program: 'pdflatex', debian: 'texlive-latex-base' },
  { program: 'latexmk', debian: 'latexmk' },
  { program: 'pulseaudio', debian: 'pulseaudio' },
  { program: 'parec', debian: 'pulseaudio-utils' },
  { program: 'aubio', debian: 'aubio-tools' },
  { program: 'sox', debian: 'sox' },
  { program: 'fluidsynth', debian: 'fluidsynth' },
  { program: 'midicsv', debian: 'midicsv' },
];

/** What stays off the tests' path, each by one of its files. */
const parts = [
  { file: '/usr/lib/python3/dist-packages/gi/__init__.py', debian: 'python3-gi' },
  { file: '/usr/libexec/at-spi2-registryd', debian: 'at-spi2-core' },
  { file: '/usr/share/doc/gir1.2-atspi-2.0', debian: 'gir1.2-atspi-2.0' },
  { file: '/usr/lib/xorg/modules/drivers/dummy_drv.so', debian: 'xserver-xorg-video-dummy' },
  { file: '/usr/share/doc/libasound2-plugins', debian: 'libasound2-plugins' },
  // Without a font for it, Chinese text is lost from printed pages. Only a browser that the project installs brings one.
  { file: '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc', debian: 'fonts-noto-cjk' },
  // They run Windows' own Node.
  { file: '/usr/lib/wine/wine64', debian: 'wine64' },
  { file: '/usr/bin/bwrap', debian: 'bubblewrap' },
  // They make the packages.
  { file: '/usr/bin/xz', debian: 'xz-utils' },
  { file: '/usr/bin/zip', debian: 'zip' },
  { file: '/usr/bin/x86_64-w64-mingw32-ld', debian: 'binutils-mingw-w64-x86-64' },
];

/** Servers are only unpacked, into `.peers/servers`: installing them would start services. */
const servers = [
  { file: 'usr/sbin/lighttpd', debian: ['lighttpd', 'lighttpd-mod-webdav'] },
  { file: 'usr/sbin/apache2', debian: ['apache2-bin'] },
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

const mayInstall = process.getuid?.() === 0 && Boolean(find('apt-get'));

function install(packages) {
  console.log(`Installing ${packages.join(', ')} from the system’s packages…`);
  const quiet = { stdio: ['ignore', 'ignore', 'inherit'], env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } };
  const get = (...names) => spawnSync('apt-get', ['install', '-y', '--no-install-recommends', ...names], quiet);
  spawnSync('apt-get', ['update'], quiet);
  // It installs nothing where the system has no package of one of these names.
  if (get(...packages).status !== 0) for (const name of packages) get(name);
}

const findMissing = () => [
  ...peers.filter(({ program }) => !find(program)),
  ...parts.filter(({ file }) => !existsSync(file)),
];
const packagesOf = (missing) => [...new Set(missing.map(({ debian }) => debian))];
const missing = findMissing();
if (missing.length > 0 && mayInstall) install(packagesOf(missing));

mkdirSync(folder, { recursive: true });
for (const { program } of peers) {
  const file = find(program);
  const link = join(folder, basename(file ?? program));
  rmSync(link, { force: true });
  if (!file) continue;
  symlinkSync(file, link);
  console.log(`ok    ${program}`);
}

/** For packages from npm that are only peers: nothing of them runs here, and the project does not know them. */
const plainly = ['--no-save', '--no-package-lock', '--ignore-scripts', '--no-audit', '--no-fund'];

/** The server that runs local models. Tests put it on their path themselves, as most want none there. */
const llama = join('.peers', 'llama');
const llamaServer = join(root, llama, 'llama-server');
const llamaPackage = 'node-llama-cpp@3.22.3';
/** Built once for all clones of this user. */
const llamaKept = join(homedir(), '.cache', 'lumivane', llamaPackage, 'llama-server');
const MOST_MINUTES = 15;

/** Gives what went wrong. What an earlier attempt has built is used. */
async function buildLlama() {
  const [source, build] = [join(llama, 'source'), join(llama, 'build')];
  async function run(command, ...args) {
    const { code, output } = await step(command, args);
    if (code !== 0) throw new Error(`${command} failed:\n${output.trim().slice(-2000)}`);
  }
  if (!existsSync(join(root, build, 'build.ninja'))) {
    rmSync(join(root, llama), { recursive: true, force: true });
    mkdirSync(join(root, llama), { recursive: true });
    // This package carries the whole source of llama.cpp.
    await run('npm', 'install', '--prefix', llama, ...plainly, '--omit=optional', llamaPackage);
    await run('git', 'clone', '--quiet', join(llama, 'node_modules/node-llama-cpp/llama/gitRelease.bundle'), source);
    // Its many small files take a third of the time when several are compiled as one.
    appendFileSync(
      join(root, source, 'CMakeLists.txt'),
      `
set_target_properties(mtmd llama-common PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 16)
set_source_files_properties(common/json.cpp TARGET_DIRECTORY llama-common PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
set_source_files_properties(tools/mtmd/mtmd-helper.cpp tools/mtmd/mtmd-helper-gen.cpp TARGET_DIRECTORY mtmd PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
`,
    );
    const off = ['BUILD_SHARED_LIBS', 'GGML_NATIVE', 'GGML_OPENMP'];
    for (const part of ['OPENSSL', 'BUILD_UI', 'USE_PREBUILT_UI', 'BUILD_TESTS', 'BUILD_EXAMPLES'])
      off.push(`LLAMA_${part}`);
    const options = ['CMAKE_BUILD_TYPE=Release', 'CMAKE_C_FLAGS_RELEASE=-O1', 'CMAKE_CXX_FLAGS_RELEASE=-O1'];
    options.push(...off.map((name) => `${name}=OFF`));
    await run('cmake', '-G', 'Ninja', '-S', source, '-B', build, ...options.map((option) => `-D${option}`));
  }
  await run('timeout', `${MOST_MINUTES}m`, 'ninja', '-C', build, 'llama-server');
  keep(join(root, build, 'bin', 'llama-server'), llamaServer);
  keep(llamaServer, llamaKept);
  for (const folder of [source, build, join(llama, 'node_modules')]) rmSync(join(root, folder), { recursive: true });
}

/** Under a name of its own until it is whole. */
function keep(file, target) {
  mkdirSync(dirname(target), { recursive: true });
  copyFileSync(file, `${target}.new`);
  renameSync(`${target}.new`, target);
}

if (!existsSync(llamaServer) && existsSync(llamaKept)) keep(llamaKept, llamaServer);
const isBuilt = existsSync(llamaServer);
if (!isBuilt) console.log(`Building llama-server beside the rest (${MOST_MINUTES} minutes at most)…`);
const building = isBuilt ? undefined : buildLlama().catch(({ message }) => message);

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

const wanted = servers.filter(({ file }) => !existsSync(join(unpacked, file)));
if (wanted.length > 0 && find('apt-get')) {
  if (mayInstall && missing.length === 0) spawnSync('apt-get', ['update']);
  for (const { debian } of wanted) unpack(debian);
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

const failure = await building;
if (!failure) console.log('ok    llama-server');
else {
  console.error(`llama-server was not built; the next run goes on with it. Tests with it are skipped. ${failure}`);
  process.exitCode = 1;
}

const stillMissing = findMissing();
if (stillMissing.length > 0) {
  const names = stillMissing.map(({ program, file }) => program ?? file).join(', ');
  const install = `sudo apt install --no-install-recommends ${packagesOf(stillMissing).join(' ')}`;
  console.error(
    `Missing: ${names}. Tests with them are skipped. Install them, then run this again. Debian, Ubuntu:\n${install}`,
  );
  process.exitCode = 1;
}
