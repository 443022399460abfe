/*
 * Checks missingBuilds on made-up lock entries and folder listings. A build can be a package of
 * its own, known by its os and cpu, or a file whose name holds a pair such as darwin-arm64. The
 * cases try both ways, with every system served and with some left out.
 */
import { expect, it } from 'vitest';
import { missingBuilds } from './builds.ts';

const six = ['linux', 'darwin', 'win32'].flatMap((os) => ['x64', 'arm64'].map((cpu) => ({ os, cpu })));
const nameOf = ({ os, cpu }: { os: string; cpu: string }) => `${os}-${cpu}`;
const withoutMac = six.filter(({ os }) => os !== 'darwin');

/** A package whose builds are packages of their own, in its own folder or beside it. */
function inParts(systems: typeof six, folder = '') {
  // Only these entries depend on the given systems; the tool itself names all six parts. A part
  // that is named but has no entry can't be resolved, which is how a system comes to lack its
  // build.
  const parts = systems.map((system) => [`part-${nameOf(system)}`, { os: [system.os], cpu: [system.cpu] }] as const);
  return {
    'node_modules/tool': { optionalDependencies: Object.fromEntries(six.map((one) => [`part-${nameOf(one)}`, '1'])) },
    ...Object.fromEntries(parts.map(([name, part]) => [`${folder}node_modules/${name}`, part])),
  };
}

it.each([
  ['a build for each system', inParts(six), {}, []],
  ['builds in its own folder', inParts(six, 'node_modules/tool/'), {}, []],
  ['none for a Mac', inParts(withoutMac), {}, ['tool: no build for darwin-x64, darwin-arm64']],
  ['one system left', inParts(six.slice(0, 1)), {}, [expect.stringContaining('linux-arm64, darwin-x64')]],
  ['files for each system', { 'node_modules/@a/midi': {} }, { 'node_modules/@a/midi/prebuilds': six.map(nameOf) }, []],
  [
    'files for some',
    { 'node_modules/sound': {} },
    { 'node_modules/sound': withoutMac.map((system) => `sound.${nameOf(system)}.node`) },
    ['sound: no build for darwin-x64, darwin-arm64'],
  ],
  [
    'sources only, and a script',
    { 'node_modules/old': { hasInstallScript: true } },
    { 'node_modules/old': ['binding.gyp'] },
    [expect.stringContaining('"allowScripts"'), expect.stringContaining('old: no build for linux-x64')],
  ],
])('%s', (_, packages, files: Record<string, string[]>, faults) => {
  // No script is forbidden here, so the package with an install script gets a fault for that
  // before the one for its builds.
  expect(missingBuilds(packages, {}, (folder) => files[folder] ?? [])).toEqual(faults);
});
