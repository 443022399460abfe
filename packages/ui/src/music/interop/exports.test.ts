/*
 * Checks the functions that turn the two export forms into arguments, without running an export.
 * Each case changes a few fields of a base form: a fixed one for the interop formats, the store's
 * own state for AAF.
 */
import { expect, it } from 'vitest';
import { type AafForm, type InteropForm, useProducePanel } from '../state/index.ts';
import { aafRequest } from './aaf.ts';
import { interopExports } from './exports.ts';

const form: InteropForm = { formats: ['wav', 'mid'], dir: '', name: '', bitDepth: 24, dither: true };
const paths = (change: Partial<InteropForm>) =>
  interopExports({ ...form, ...change }, '/song', 'Rain').map(({ params }) => params.path);

it('names the files within the project’s folder, in the order of the formats', () => {
  // The form lists wav first, yet mid comes out first: the format table sets the order.
  expect(paths({})).toEqual(['/song/export/Rain.mid', '/song/export/Rain.wav']);
  expect(paths({ dir: ' /stems/ ', name: 'a/b.WAV', formats: ['mid'] })).toEqual(['/song/stems/a b.mid']);
  // Index 1 is the WAV step, as MIDI stands before it.
  const options = (bitDepth: 16 | '32f') => interopExports({ ...form, bitDepth }, '/song', 'Rain')[1]!.params.options;
  expect([options('32f'), options(16)]).toEqual([{ bitDepth: '32f' }, { bitDepth: 16, dither: true }]);
});

it('asks for an AAF file only with a name and a time that there are', () => {
  const request = (change: Partial<AafForm>, title = 'Rain') =>
    aafRequest({ ...useProducePanel.getState().aaf, ...change }, '/song', title);
  expect(request({})).not.toHaveProperty('timecodeStart');
  expect(request({ name: 'Mix.AAF', tracks: ['a'] })).toMatchObject({ out: '/song/aaf/Mix.aaf', tracks: ['a'] });
  expect(request({}, '???')).toMatchObject({ out: '/song/aaf/未命名工程.aaf' });
  const drop = { fps: 29.97, dropFrame: true } as const;
  expect(request({ timecode: ' 01:00:00;00 ', ...drop })).toMatchObject({ timecodeStart: '01:00:00:00', ...drop });
  // The rate isn't given here, so it is the store's 25, where drop-frame is turned off.
  expect(request({ timecode: '10:00:00:24', dropFrame: true })).toMatchObject({ fps: 25, dropFrame: false });
  // Each entry breaks one rule: single digits, frame 25 at 25 fps, hour 24, a frame number that
  // drop-frame skips at the start of minute one, and an empty choice of tracks.
  const wrong: Partial<AafForm>[] = [
    { timecode: '1:0:0' },
    { timecode: '10:00:00:25' },
    { timecode: '24:00:00:00' },
    { timecode: '00:01:00:00', ...drop },
    { tracks: [] },
  ];
  expect(wrong.map((change) => request(change))).toEqual(wrong.map(() => null));
});
