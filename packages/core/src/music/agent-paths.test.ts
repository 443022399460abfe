/*
 * Checks how the paths in an agent's tool call are judged and rewritten. One table drives
 * `prepareArgs` with fixed folders, and each row expects either the new arguments or a refusal.
 * The later tests take the helpers alone: the check on arguments that are already prepared, the
 * folding of paths, the recognition of pack references, and the search for paths inside commands.
 * Paths are handled as text throughout, so none of these folders has to exist.
 */
import { expect, test } from 'vitest';
import { isPackRef, pathsInProject, pathsOfCommands, prepareArgs, resolveIn } from './index.ts';

/**
 * `../song2/a.wav` folds to `/lib/.music/song2/a.wav`, which begins with this very text. It is
 * refused because the comparison adds a separator after the folder's name, so a sibling folder
 * with a longer name doesn't count as inside.
 */
const dir = '/lib/.music/song';
const libraryRoot = '/sounds';

/**
 * A `wanted` that is a string stands for a refusal and holds a piece of its message; a record
 * stands for the complete arguments after preparation.
 */
type Case = [
  tool: string,
  pathParams: string[],
  args: Record<string, unknown>,
  wanted: Record<string, unknown> | string,
];

/**
 * `audioPath` is checked even where `pathParams` is empty, because that tool has a rule of its
 * own. `outDir` of the bounce tool is replaced whatever was given, and `builtin` stays as written
 * since the mount check passes it without making it absolute. Song files are matched after folding
 * and in any case, so `x/../Song.TESSIK.json` is caught.
 */
const cases: Case[] = [
  ['tessik_analyze_audio', [], { audioPath: 'audio/ref.wav' }, { audioPath: `${dir}/audio/ref.wav` }],
  ['tessik_analyze_audio', [], { audioPath: '/etc/passwd' }, 'audioPath must be inside the project folder: ask'],
  ['tessik_analyze_audio', [], { audioPath: '../song2/a.wav' }, 'audioPath must'],
  ['tessik_analyze_audio', [], {}, 'audioPath must'],
  ['tessik_analyze_audio', [], { audioPath: 'a.wav', subtitlePaths: ['/etc/hosts'] }, 'subtitlePaths must'],
  [
    'tessik_analyze_audio',
    ['audioPath', 'midiPath', 'stems[].path'],
    { audioPath: 'a.wav', midiPath: 'm.mid', stems: [{ path: 's.wav' }, { name: 'x' }], toTracks: { a: '/x' } },
    {
      audioPath: `${dir}/a.wav`,
      midiPath: `${dir}/m.mid`,
      stems: [{ path: `${dir}/s.wav` }, { name: 'x' }],
      toTracks: { a: '/x' },
    },
  ],
  ['tessik_analyze_audio', ['midiPath'], { audioPath: 'a.wav', midiPath: `${libraryRoot}/m.mid` }, 'midiPath must'],
  [
    'tessik_bounce_and_probe',
    ['outDir'],
    { outDir: '/tmp/evil', startBar: 1 },
    { outDir: `${dir}/bounces`, startBar: 1 },
  ],
  ['tessik_list_assets', ['dirs'], { dirs: ['samples', libraryRoot] }, { dirs: [`${dir}/samples`, libraryRoot] }],
  ['tessik_list_assets', ['dirs'], { dirs: ['/Users'] }, 'dirs may only'],
  ['tessik_list_assets', ['dirs'], {}, {}],
  ['tessik_mount_asset', ['path'], { path: 'builtin', probe: 1 }, { path: 'builtin' }],
  ['tessik_mount_asset', ['path'], { path: `${libraryRoot}/a.sf2` }, { path: `${libraryRoot}/a.sf2` }],
  ['tessik_mount_asset', ['path'], { path: '/mine/x.sfz' }, { path: '/mine/x.sfz' }],
  ['tessik_mount_asset', ['path'], { path: '/Users/me/x.sfz' }, 'path must be inside the project folder or'],
  ['tessik_mount_asset', ['path'], { path: '../x.sfz' }, 'path must be inside the project folder'],
  ['tessik_mount_asset', ['path'], { path: 'x', type: 'VST3' }, 'Third-party plugins'],
  ['tessik_export_stems', ['outDir'], { outDir: 'stems' }, { outDir: `${dir}/stems` }],
  ['tessik_export_stems', ['outDir'], { outDir: '' }, 'outDir must'],
  ['tessik_export_stems', ['outDir'], { outDir: '../x' }, 'outDir must'],
  [
    'tessik_analyze_audio',
    ['midiPath'],
    { audioPath: 'a.wav', midiPath: 'x/../Song.TESSIK.json' },
    "This is the song's",
  ],
  [
    'tessik_audio_tool',
    ['inputs', 'out'],
    { inputs: ['a.wav'], out: 'Song.tessik.history.json' },
    "This is the song's",
  ],
  ['tessik_export_stems', ['outDir'], { outDir: 'a:b' }, { outDir: `${dir}/a:b` }],
  ['tessik_set_references', ['references[].path'], { references: [{ path: '/etc/hosts' }] }, 'references[].path must'],
  [
    'tessik_export_master',
    ['metadata.cover'],
    { metadata: { cover: 'a.png', artist: '/x' } },
    { metadata: { cover: `${dir}/a.png`, artist: '/x' } },
  ],
  ['tessik_export_master', ['metadata.cover'], { metadata: { cover: '../a.png' } }, 'metadata.cover must'],
  ['tessik_analyze_loop', ['path'], { path: 'drums:loops/a.wav' }, { path: 'drums:loops/a.wav' }],
  ['tessik_analyze_loop', ['path'], { path: `${libraryRoot}/a.wav` }, { path: `${libraryRoot}/a.wav` }],
  ['tessik_analyze_loop', ['path'], { path: 'loops/a.wav' }, { path: `${dir}/loops/a.wav` }],
  ['tessik_analyze_loop', ['path'], { path: 'drums:../../../a.wav' }, 'path must be inside the project folder or'],
  [
    'tessik_set_voice_conversion',
    ['modelRef'],
    { modelRef: 'voices/alto', consent: true },
    { modelRef: `${dir}/voices/alto` },
  ],
  ['tessik_set_voice_conversion', ['modelRef'], { modelRef: null }, { modelRef: null }],
];

test.each(cases)('%s %j %j', (tool, pathParams, args, wanted) => {
  // The language has to be given, as refusals fall back to Chinese and the table holds English
  // pieces. The call is wrapped in a function because `toThrow` must run it itself to catch the
  // error.
  const prepare = () => prepareArgs(tool, args, { dir, libraryRoot, mounts: ['/mine'], pathParams, lang: 'en' });
  if (typeof wanted === 'string') expect(prepare).toThrow(wanted);
  else expect(prepare()).toEqual(wanted);
});

// No paths at all counts as confined, since `every` holds for an empty list. A pack reference such
// as `drums:a.wav` passes too, while the library's own folder does not.
test('a call is confined only when all its paths lie in the project', () => {
  const inProject = (args: Record<string, unknown>) => pathsInProject(args, ['outDir', 'references[].path'], dir);
  expect(inProject({ outDir: [dir, 'stems', 'drums:a.wav'] })).toBe(true);
  expect(inProject({})).toBe(true);
  expect(inProject({ outDir: libraryRoot })).toBe(false);
  expect(inProject({ references: [{ path: '/etc/hosts' }] })).toBe(false);
});

// Climbing stops at the root: the third `..` from `/a/b` finds nothing left to remove. On Windows
// a path with its own drive keeps it, `\x` borrows the drive of the folder, and a network share
// counts as the root with both its names.
test('paths are folded as their system writes them', () => {
  expect(resolveIn('/a/b', '../../../x/./y')).toBe('/x/y');
  expect(resolveIn('C:\\a\\b', '..\\c/d')).toBe('C:\\a\\c\\d');
  expect(resolveIn('C:\\a\\b', 'D:\\x\\..\\y')).toBe('D:\\y');
  expect(resolveIn('C:\\a', '\\x')).toBe('C:\\x');
  expect(resolveIn('\\\\nas\\share\\a', '..\\..\\..\\x')).toBe('\\\\nas\\share\\x');
  // Each of these breaks one rule: a drive path, `..` as the pack, nothing after the colon,
  // nothing before it, a slash in the pack, and a climb inside the pack.
  expect(['C:\\a.wav', '..:a', 'a:', ':a', 'a/b:c', 'a:b\\..\\c'].filter(isPackRef)).toEqual([]);
});

// `irPath` is found by its ending and `path` by its full name, at whatever depth. The result
// follows the order of the commands and then of their fields, so the asset comes before the
// sampler's zone.
test('a path is found wherever a command holds it', () => {
  const insert = { node: { type: 'custom', irPath: 'hall.wav' } };
  const track = { instrument: { asset: { path: 'a.sf2' }, sampler: { zones: [{ path: 'b.wav' }] } } };
  expect(
    pathsOfCommands([
      { cmd: 'addInsert', insert },
      { cmd: 'addTrack', track },
    ]),
  ).toEqual(['hall.wav', 'a.sf2', 'b.wav']);
});
