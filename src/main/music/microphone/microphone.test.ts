/*
 * Checks micAsk and micSettings against a table of platforms and system answers, with the query,
 * the request and the opening of settings replaced by fakes.
 */
import { expect, it, vi } from 'vitest';
import { createMicrophone } from './index.ts';

const granted = { status: 'granted' };

it.each([
  { platform: 'darwin', said: ['not-determined', 'granted'], status: granted, asked: 1 },
  { platform: 'darwin', said: ['denied'], status: { status: 'denied' }, asked: 0 },
  { platform: 'win32', said: ['not-determined'], status: { status: 'not-determined' }, asked: 0 },
  { platform: 'win32', said: ['something new'], status: { status: 'unknown' }, asked: 0 },
  { platform: 'darwin', said: [], status: { status: 'unknown' }, asked: 0 },
  { platform: 'linux', said: ['granted'], status: { status: 'unknown' }, asked: 0 },
  { platform: 'darwin', silent: '1', said: ['denied'], status: { ...granted, simulated: true }, asked: 0 },
])('asks for the microphone: %j', async ({ platform, silent, said, status, asked }) => {
  const request = vi.fn(async () => true);
  const open = vi.fn();
  // Each query takes the next answer of the row, so ['not-determined', 'granted'] is what the
  // system says before and after the request. An empty row makes the query reject, which has to
  // end as 'unknown' and not as an error.
  const query = async () => said.shift() ?? Promise.reject(new Error('No answer'));
  const microphone = createMicrophone({ platform, env: { KQ_MUSIC_NULL_AUDIO: silent }, query, request, open });
  expect(await microphone.micAsk()).toEqual(status);
  expect(request).toHaveBeenCalledTimes(asked);
  microphone.micSettings();
  // Linux and the silent mode open no settings.
  expect(open.mock.calls.length).toBe(platform === 'linux' || silent ? 0 : 1);
});
