// Makes what people install: npm run package [linux-x64 win-x64 mac-arm64 mac-x64]. Without a name it is for this computer.
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { arch, platform } from 'node:os';
import { delimiter, join, relative } from 'node:path';
import { writeLists } from './lists.mjs';
import { buildOutputs } from './outputs.mjs';
import { makeApp } from './package/app.mjs';
import { root } from './steps.mjs';

/** Their programs by the Debian packages that have them. */
const tools = {
  linux: { 'dpkg-deb': 'dpkg', xz: 'xz-utils' },
  mac: { zip: 'zip' },
  win: { makensis: 'nsis' },
};

const own = `${{ darwin: 'mac', win32: 'win' }[platform()] ?? platform()}-${arch()}`;
const systems = process.argv.length > 2 ? process.argv.slice(2) : [own];
const kindOf = (system) => system.split('-')[0];

const onPath = (program) => process.env.PATH.split(delimiter).some((folder) => existsSync(join(folder, program)));
for (const system of systems) {
  if (!tools[kindOf(system)]) throw new Error(`There is no package for ${system}.`);
  for (const [program, debian] of Object.entries(tools[kindOf(system)]))
    if (!onPath(program)) throw new Error(`${program} is missing. Install it (Debian: "sudo apt install ${debian}").`);
}

// The same sources make the same packages, whenever that is.
process.env.SOURCE_DATE_EPOCH ??= execFileSync('git', ['log', '-1', '--format=%ct'], {
  cwd: root,
  encoding: 'utf8',
}).trim();
writeLists();
await buildOutputs({ force: true });

const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const out = join(root, 'dist', 'packages');
mkdirSync(out, { recursive: true });
const files = {};
for (const system of systems) {
  console.log(`Making the package for ${system}…`);
  const app = join(out, system);
  await makeApp(system, app);
  const { make } = await import(`./package/${{ linux: 'linux', mac: 'mac', win: 'windows' }[kindOf(system)]}.mjs`);
  files[system] = await make(app, { version, system, out });
  rmSync(app, { recursive: true });
  console.log(relative(root, files[system]));
}
