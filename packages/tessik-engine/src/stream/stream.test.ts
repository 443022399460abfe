/*
 * Checks timecodes by a table, then the live stream from outside, with an engine started for it
 * and real UDP, TCP and WebSocket connections. The long test is one story whose steps build on
 * each other: an agent is refused, the user switches the stream on, strangers are turned away, a
 * program listens, pauses and resumes, and the stream is switched off.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startMusicEngine } from '../../../../tests/harness/music-engine.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';
import { timecode } from './timecode.ts';

// At 29.97 a second, 60.06 s are 1800 frames, the first at which two numbers are left out, hence
// `;02`. After 600.6 s 18 numbers have been left out in all.
it.each([
  [3661.52, '25', '01:01:01:13'],
  [59.94, '29.97df', '00:00:59;26'],
  [60.06, '29.97df', '00:01:00;02'],
  [600.6, '29.97df', '00:10:00;18'],
  [3600, '29.97df', '01:00:00;00'],
  [3600, '29.97', '00:59:56:12'],
  [-1, '24', '00:00:00:00'],
] as const)('%d s at %s frames are %s', (seconds, rate, wanted) => {
  expect(timecode(seconds, rate)).toBe(wanted);
});

it('tells those who know the token where the song plays, and nobody once it is off', async () => {
  vi.stubEnv('KQ_MUSIC_NULL_AUDIO', '1');
  const music = await startMusicEngine();
  onTestFinished(music.stop);
  const udp = createSocket('udp4').bind(0, '127.0.0.1');
  onTestFinished(() => void udp.close());
  await once(udp, 'listening');
  type Stream = { enabled: boolean; url: string; connections: { sent: number; subscribed: boolean }[] };
  const stream = (args: object, actor = 'human') =>
    music.call<Stream>('project.tool', { name: 'tessik_sync_stream', args, actor });
  await expect(stream({ on: true }, 'agent:1')).rejects.toThrow('flow.user_only');

  await writeFile(
    join(music.folder, 'tone.wav'),
    soundFile(1, (second) => Math.sin(second * 2765) * Math.exp(-9 * second)),
  );
  await music.edit(
    { cmd: 'addTrack', track: { id: 'take', kind: 'audio' } },
    { cmd: 'addAudioClip', trackId: 'take', startTick: 2400, path: 'tone.wav' },
  );
  // Waits from before the stream starts, or the first datagram could be missed.
  const datagram = once(udp, 'message');
  const { url } = await stream({ on: true, hz: 30, osc: udp.address().port, transients: true });
  expect(url).toMatch(/^ws:\/\/127\.0\.0\.1:\d+\/\?token=.{32}$/);
  // `!` can't occur in a base64url token, so this one is surely wrong though its length is right.
  const [error] = await once(new WebSocket(url.replace(/token=./, 'token=!')), 'error');
  expect(String(error)).toContain('401');

  // Any web page can ask for such addresses, and leave at once.
  const port = Number(new URL(url).port);
  // In turn: no valid URL, a token of 32 characters but 64 bytes, a broken escape and no token at
  // all.
  for (const address of ['//', `/?token=${'%C3%A9'.repeat(32)}`, '/?token=%', '/'])
    for (const leaves of [false, true]) {
      const stranger = connect(port, '127.0.0.1');
      stranger.on('error', () => {});
      stranger.write(
        `GET ${address} HTTP/1.1\r\nHost: here\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`,
        () => {
          // A reset makes the server answer into a connection that is gone, which must not bring
          // it down.
          if (leaves) stranger.resetAndDestroy();
        },
      );
      if (!leaves) expect(String(await once(stranger, 'data'))).toContain('401');
      stranger.destroy();
    }

  const heard: { type: string; seconds: number; playing?: boolean }[] = [];
  const socket = new WebSocket(url);
  // Listens before the socket opens, as the greeting follows at once.
  socket.on('message', (data) => heard.push(JSON.parse(String(data))));
  await once(socket, 'open');
  await expect.poll(() => heard.length).toBeGreaterThan(1);
  expect(heard.slice(0, 2)).toMatchObject([
    { type: 'song', seconds: 3.2, bars: [0, 1.6], transients: [expect.closeTo(1, 1)] },
    { type: 'position', playing: false },
  ]);
  await music.call('audio.start');
  await music.call('transport.play');
  await expect.poll(() => heard.at(-1)!.playing && heard.at(-1)!.seconds > 0.3, { timeout: 10_000 }).toBe(true);
  // OSC fills texts with zeros to groups of four bytes, so they are taken out before comparing.
  expect(String((await datagram)[0]).replaceAll('\0', '')).toMatch(/^\/lumivane\/playing,i/);
  const status = await stream({});
  expect(status).not.toHaveProperty('url');
  // How many strangers were refused isn't fixed, since those that leave at once may go uncounted.
  expect(status).toMatchObject({
    connections: [{ subscribed: true, dropped: 0 }],
    counters: { connections: 1, refused: expect.any(Number), sent: status.connections[0]!.sent },
  });
  socket.send('{"type":"unsubscribe"}');
  await expect.poll(async () => (await stream({})).connections[0]!.subscribed).toBe(false);
  const { sent } = (await stream({})).connections[0]!;
  // At 30 messages a second, a playing song would send about six in this time.
  await setTimeout(200);
  expect((await stream({})).connections[0]!.sent).toBe(sent);
  // Emptied so that the first entry shows that subscribing again brings the whole greeting, song
  // first.
  heard.length = 0;
  socket.send('{"type":"subscribe"}');
  await expect.poll(() => heard[0]?.type).toBe('song');

  // Asked for beforehand, since the socket may close before the tool has answered.
  const closed = once(socket, 'close');
  expect(await stream({ on: false })).toEqual({ enabled: false });
  await closed;
});
