/*
 * Checks borderFaults and valueCircles on trees that exist only as maps from path to text, so
 * nothing is read from the disk. A sound tree must give no faults. Each refusal then lays one
 * changed or added file over that tree, so what is reported comes from that file. Files that need
 * each other within one folder are the matter of valueCircles, which gets small trees of its own.
 */
import { expect, it } from 'vitest';
import { borderFaults } from './borders.ts';
import { valueCircles } from './value-circles.ts';

const ui = (path: string) => `packages/ui/src/${path}`;
/**
 * Some imports here are allowed only because nothing leads back: claude uses kinds.ts of the hub
 * around it, and view uses bars. A new import the other way would close a circle and fail the
 * first test.
 */
const sound = {
  'packages/core/src/text/index.ts': '',
  'src/main/hub/index.ts': `import './claude/index.ts'; import './turn.ts';`,
  'src/main/hub/turn.ts': `import { a } from './claude/index.ts';`,
  'src/main/hub/kinds.ts': '',
  'src/main/hub/register.ts': '',
  'src/main/index.ts': `import './hub/register.ts';`,
  'src/main/hub/claude/index.ts': `import type { K } from '../kinds.ts'; import { t } from '@lumivane/core/text';`,
  'src/main/hub/claude/stream.ts': '',
  'src/main/sync/index.ts': `import { b } from '../hub/index.ts';`,
  [ui('features.ts')]: `import './library/map/register.ts';`,
  [ui('kit/controls/index.ts')]: '',
  [ui('library/map/register.ts')]: `import { c } from '../../kit/controls/index.ts';`,
  [ui('library/map/index.ts')]: '',
  [ui('library/map/view/canvas.ts')]: `import { d } from '../bars/bar.ts';`,
  [ui('library/map/bars/bar.ts')]: '',
};
const faultsWith = (files: object) => borderFaults(new Map(Object.entries({ ...sound, ...files })));

it('finds nothing in a sound tree', () => expect(faultsWith({})).toEqual([]));

// The circle cases add one half and rely on the other half in the sound tree, such as sync to hub
// or turn.ts to claude. Without that half they would find no circle.
it.each([
  ['src/daemon/index.ts', '', 'src/daemon has no rule'],
  [ui('misc/index.ts'), '', 'is no area'],
  ['packages/core/src/text/a.ts', `import { a } from '@lumivane/ui/kit/controls';`, 'may not use packages/ui'],
  ['src/main/sync/a.ts', `import { a } from '../../../packages/core/src/text/index.ts';`, 'by its name'],
  ['src/main/sync/a.ts', `import { a } from '../hub/claude/index.ts';`, 'past the index of src/main/hub'],
  ['src/main/hub/a.ts', `import { a } from './claude/stream.ts';`, 'past the index of src/main/hub/claude'],
  ['src/main/hub/claude/stream.ts', `await import('../../sync/index.ts');`, 'circle: src/main/'],
  ['src/main/hub/claude/stream.ts', `import { a } from '../turn.ts';`, 'circle: src/main/hub/claude'],
  [ui('library/map/bars/bar.ts'), `import { a } from '../view/canvas.ts';`, 'circle: packages/ui/src/library/map/'],
  [ui('kit/controls/a.ts'), `import { a } from '../../text/editor/index.ts';`, 'kit comes before text'],
  [ui('library/pdf/a.ts'), `import '../map/register.ts';`, 'only packages/ui/src/features.ts'],
  ['src/main/sync/a.ts', `import '../hub/register.ts';`, 'only src/main/index.ts'],
])('refuses %s with %j', (file, text, fault) => {
  expect(faultsWith({ [file]: text }).join('\n')).toContain(fault);
});

it('refuses files of one folder that need each other to run', () => {
  const host = (files: object) =>
    valueCircles(new Map(Object.entries(files).map(([name, text]) => [`packages/ai/src/bots/host/${name}`, text])));
  // Both lines take types alone, so low.ts doesn't need high.ts at run time, though high.ts takes
  // the value c from it.
  const low = `import type { A } from './high.ts';\nimport { type B } from './high.ts';`;
  const high = `import {\n  type C,\n  c,\n} from './low.ts';`;
  expect(host({ 'low.ts': low, 'high.ts': high })).toEqual([]);
  // Here d is a value beside the type D and closes the circle, which is reported once and not once
  // for each file.
  expect(host({ 'low.ts': `${low}\nimport { type D, d } from './high.ts';`, 'high.ts': high })).toHaveLength(1);
  const below = { 'chats/a.ts': `import { b } from '../b.ts';`, 'b.ts': `import { a } from './chats/a.ts';` };
  expect(host(below)).toHaveLength(1);
});
