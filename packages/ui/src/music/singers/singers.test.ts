/*
 * Checks how a singer's capabilities are asked for, read and remembered, and how amp inserts are
 * named. The fake project counts its calls, which shows when an answer came from the cache.
 */
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { expect, it, vi } from 'vitest';
import { ampInsertLabel, capsFromListing, vocalCapabilities } from './index.ts';

/**
 * `getRow` reads `row` anew at each call, so `change` is seen through the same mirror and the
 * cache lives on. Another call of `singer` makes a new mirror and starts with nothing cached.
 */
function singer(track: object, view: object = {}, assets: object[] = []) {
  let row = { id: 'v', kind: 'vocal', ...track };
  const project = {
    mirror: { getRow: () => row },
    view: vi.fn(async () => ({ json: { tracks: { v: view } } })),
    listAssets: vi.fn(async () => ({ assets })),
  };
  return { project: project as typeof project & ProjectClient, change: (to: object) => (row = { ...row, ...to }) };
}

it('asks once for each singer, and again after a failure', async () => {
  const vocal = { voicebank: { path: '/banks/Mira' } };
  const entry = { path: 'Mira', capabilities: { vocal: { params: { tension: false }, note: 'soft' } } };
  // The view knows no capabilities here, so the answer has to come from the listing.
  const { project, change } = singer({ vocal, vocalBackend: 'utau' }, {}, [entry]);
  const found = { params: { tension: false }, note: 'soft' };
  expect(await vocalCapabilities(project, 'v')).toEqual(found);
  expect(project.listAssets.mock.calls).toEqual([[{ dirs: ['/banks'], builtin: false, types: ['utau'] }]]);
  await vocalCapabilities(project, 'v');
  expect(project.view).toHaveBeenCalledTimes(1);

  change({ vocal: { voicebank: { path: '/banks/Other' } } });
  // 'Mira' doesn't fit '/banks/Other'. Nothing is found and nothing kept, so these two calls take
  // the count of views from 1 to 3.
  expect(await vocalCapabilities(project, 'v')).toBeUndefined();
  expect(await vocalCapabilities(project, 'v')).toBeUndefined();
  expect(project.view).toHaveBeenCalledTimes(3);
  // With no voicebank the unknown answer is kept: two calls add one view, which makes 4.
  change({ vocal: undefined });
  await vocalCapabilities(project, 'v');
  await vocalCapabilities(project, 'v');
  expect(project.view).toHaveBeenCalledTimes(4);
});

// A `rap` whose `f0Curve` isn't a boolean is dropped whole, as is a mode that isn't text.
// `toEqual` ignores undefined properties, so the missing pitches and note needn't be listed.
it.each([
  [{ params: { pitch: true } }, { params: { pitch: true } }],
  [
    { params: {}, rap: { f0Curve: 'yes' }, modes: ['rap', 3] },
    { params: {}, modes: ['rap'] },
  ],
  [
    { params: {}, rap: { f0Curve: false } },
    { params: {}, rap: { f0Curve: false } },
  ],
  [{ modes: ['rap'] }, undefined],
])('reads %j', async (capabilities, expected) => {
  expect(await vocalCapabilities(singer({}, { capabilities }).project, 'v')).toEqual(expected);
});

it('looks for no voicebank at the top of a path', async () => {
  const { project } = singer({});
  expect(await capsFromListing(project, 'Mira')).toBeUndefined();
  expect(project.listAssets).not.toHaveBeenCalled();
});

// A cabinet simulator gets no file name even with an `irPath`, and a convolution reverb counts as
// a cabinet only by the record's role.
it.each([
  [{ type: 'custom', kind: 'tessik.nam', assetPath: 'C:\\amps\\Plexi 59.nam' }, {}, '箱头 · Plexi 59'],
  [{ type: 'custom', kind: 'tessik.nam', model: 'clean' }, {}, '箱头 · clean'],
  [{ type: 'custom', kind: 'tessik.cabSim', irPath: 'a.wav' }, {}, '箱体'],
  [{ type: 'custom', kind: 'hal.convolutionReverb', irPath: 'ir/4x12.wav' }, { role: 'cab' }, '箱体 · 4x12'],
  [{ type: 'custom', kind: 'hal.convolutionReverb', irPath: 'ir/hall.wav' }, {}, undefined],
  [{ type: 'reverb' }, { role: 'cab' }, undefined],
])('names the insert %j', (node, record, label) => {
  expect(ampInsertLabel(node, record)).toBe(label);
});
