import { expect, it } from 'vitest';
import type { InteropForm } from '../state/index.ts';
import { interopExports } from './exports.ts';

const form: InteropForm = { formats: ['wav', 'mid'], dir: '', name: '', bitDepth: 24, dither: true };
const paths = (change: Partial<InteropForm>) =>
  interopExports({ ...form, ...change }, '/song', 'Rain').map(({ params }) => params.path);

it('names the files within the project’s folder, in the order of the formats', () => {
  expect(paths({})).toEqual(['/song/export/Rain.mid', '/song/export/Rain.wav']);
  expect(paths({ dir: ' /stems/ ', name: 'a/b.WAV', formats: ['mid'] })).toEqual(['/song/stems/a b.mid']);
  const options = (bitDepth: 16 | '32f') => interopExports({ ...form, bitDepth }, '/song', 'Rain')[1]!.params.options;
  expect([options('32f'), options(16)]).toEqual([{ bitDepth: '32f' }, { bitDepth: 16, dither: true }]);
});
