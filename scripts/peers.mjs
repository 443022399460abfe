// Fetches the outside programs that tests are judged by, and that are too large to come with every clone.
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { root } from './steps.mjs';

/** Each by its program's name and its Debian package. */
const peers = [
  { program: 'rg', debian: 'ripgrep' },
  { program: 'zsh', debian: 'zsh' },
  { program: 'tree', debian: 'tree' },
  { program: 'unzip', debian: 'unzip' },
  { program: 'pdftoppm', debian: 'poppler-utils' },
  { program: 'ffmpeg', debian: 'ffmpeg' },
  { program: 'python3', debian: 'python3' },
  { program: 'pdflatex', debian: 'texlive-latex-base' },
  { program: 'latexmk', debian: 'latexmk' },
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

const missing = peers.filter(({ program }) => !find(program));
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
