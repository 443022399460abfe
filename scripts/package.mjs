// Makes what people install, on Linux: npm run package -- linux-x64 win-x64 mac-arm64 mac-x64. By itself it is for this
// computer. With --plain the Debian package is not compressed, for a quick trial.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { arch } from 'node:os';
import { delimiter, join, relative } from 'node:path';
import { writeLists } from './lists.mjs';
import { buildOutputs } from './outputs.mjs';
import { makeApp } from './package/app.mjs';
import { writeManifest } from './package/manifest.mjs';
import { setTimes } from './package/times.mjs';
import { root } from './steps.mjs';

/** Their programs by the Debian packages that have them. */
const tools = {
  linux: { 'dpkg-deb': 'dpkg', xz: 'xz-utils' },
  mac: { zip: 'zip' },
  win: { makensis: 'nsis' },
};

const names = process.argv.slice(2).filter((argument) => argument !== '--plain');
const systems = names.length > 0 ? names : [`linux-${arch()}`];
const plain = process.argv.includes('--plain');
const kindOf = (system) => system.split('-')[0];

const onPath = (program) => process.env.PATH.split(delimiter).some((folder) => existsSync(join(folder, program)));
for (const system of systems) {
  if (!tools[kindOf(system)]) throw new Error(`There is no package for ${system}.`);
  for (const [program, debian] of Object.entries(tools[kindOf(system)]))
    if (!onPath(program)) throw new Error(`${program} is missing. Install it (Debian: "sudo apt install ${debian}").`);
}

// The same sources make the same packages, whenever that is.
process.env.SOURCE_DATE_EPOCH ??= String(execFileSync('git', ['log', '-1', '--format=%ct'], { cwd: root })).trim();
writeLists();
await buildOutputs({ force: true });

const { version, homepage } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const out = join(root, 'dist', 'packages');
mkdirSync(out, { recursive: true });
// With a site, Dudor lies there and not in every package.
if (homepage) execFileSync(process.execPath, [join(root, 'scripts', 'pi-pack.mjs'), out], { stdio: 'inherit' });
const files = {};
for (const system of systems) {
  console.log(`Making the package for ${system}…`);
  const app = join(out, system);
  await makeApp(system, app);
  setTimes(app);
  const { make } = await import(`./package/${{ linux: 'linux', mac: 'mac', win: 'windows' }[kindOf(system)]}.mjs`);
  files[system] = await make(app, { version, system, out, plain });
  rmSync(app, { recursive: true });
  console.log(relative(root, files[system]));
}
await writeManifest(files);
