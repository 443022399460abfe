/*
 * Sends the play position of one song to other programs on this computer, over WebSocket and, if a
 * port is given for it, as OSC datagrams. The tool's `run` ends the old stream and calls `start`,
 * which opens the server, then a timer and listeners, and returns an object that can undo them
 * all. Engine events set the last known position, and each tick of the timer reckons the present
 * one from it and the clock. At most one stream is held for all songs, while the token outlives
 * it, so that a restart can keep it.
 */
import {
  barAt,
  barStartTick,
  beatTicks,
  FRAME_RATES,
  type FrameRate,
  type PositionEvent,
  REFUSALS,
  secondsAt,
  tempoSegments,
  tickAtSeconds,
} from '@lumivane/core/music';
import Type from 'typebox';
import { isAgent, type MakePart, oneOf, refusal, type Song, toolOf } from '../engine/index.ts';
import { hitsOf } from '../waveforms/index.ts';
import { oscMessage } from './osc.ts';
import { newToken, startDatagrams, startServer } from './server.ts';
import { timecode } from './timecode.ts';

interface Options {
  /**
   * With 0 the system picks a free port, which can then be read from the url.
   */
  port: number;
  fps: FrameRate;
  hz: number;
  /**
   * With 0 no datagrams are sent.
   */
  osc: number;
  /** Ticks at which recordings begin to sound, as they were when the stream began. */
  hits: readonly number[];
}

/** What the song is, as far as its times go. */
function songMessage({ tables, bars }: Song, hits: readonly number[]) {
  const { metadata, timelineMap } = tables.project._;
  const segments = tempoSegments(timelineMap, bars);
  // Bars count from 1, so the start of the bar after the last is the song's length: two bars of
  // 1.6 s start at 0 and 1.6 and end at 3.2. A section's `endBar` belongs to it, hence the same
  // step of one there.
  const at = (bar: number) => secondsAt(segments, barStartTick(bars, bar), bars.ppq);
  const sections = Object.values(tables.sections).sort((a, b) => a.startBar - b.startBar);
  return {
    type: 'song',
    title: metadata.title,
    seconds: at(bars.totalBars + 1),
    bars: Array.from({ length: bars.totalBars }, (_, index) => at(index + 1)),
    sections: sections.map(({ type, startBar, endBar }) => ({ name: type, from: at(startBar), to: at(endBar + 1) })),
    ...(hits.length > 0 && { transients: hits.map((tick) => secondsAt(segments, tick, bars.ppq)) }),
  };
}

/** Tells other programs on this computer where the song plays, while the user wants that. */
export const makeStream: MakePart = (context) => {
  let token = newToken();
  let stream: Awaited<ReturnType<typeof start>> | null = null;
  let streams = 0;

  async function start(song: Song, options: Options) {
    const { fps, hz, osc, hits } = options;
    let at: PositionEvent | null = null;
    let shown = '';

    function position() {
      const { sample = 0, sampleRate = 1, playing = false, tMs = 0 } = at ?? {};
      // Adds the time since the last event, so the position moves on between events. Half a second
      // is the most, so it can't run away when events stay out: 0.2 s after an event at 1 s gives
      // 1.2, 5 s after it gives 1.5.
      const since = playing ? Math.min(0.5, Math.max(0, (context.clockMs() - tMs) / 1000)) : 0;
      const seconds = sample / sampleRate + since;
      const { bars } = song;
      const segments = tempoSegments(song.tables.project._.timelineMap, bars);
      const { bar, tickInBar } = barAt(bars, Math.max(0, tickAtSeconds(segments, seconds, bars.ppq)));
      // Beats count from 1: with 480 ticks a beat, tick 960 of a bar is in beat 3.
      const beat = Math.floor(tickInBar / beatTicks(bars, bar)) + 1;
      return { type: 'position', playing, seconds, bar, beat, timecode: timecode(seconds, fps) };
    }

    // Awaited before the timer, the listeners and the datagram socket exist, so a port that can't
    // be used leaves none of them behind. The greeting is made anew for each program, which so
    // learns the position even while the song rests.
    const server = await startServer(options.port, token, () => [songMessage(song, hits), position()]);
    const datagrams = osc > 0 ? startDatagrams(osc) : null;
    const tell = () => {
      const now = position();
      const text = JSON.stringify(now);
      // A song that rests says nothing new.
      if (text === shown) return;
      shown = text;
      server.tell(now);
      // Given as bigint, since `oscMessage` writes those as whole numbers and plain numbers as
      // floats.
      datagrams?.send(oscMessage('/lumivane/playing', now.playing ? 1n : 0n));
      datagrams?.send(oscMessage('/lumivane/seconds', now.seconds));
      datagrams?.send(oscMessage('/lumivane/bar', BigInt(now.bar), BigInt(now.beat)));
    };
    const timer = setInterval(tell, 1000 / hz);
    // Whatever `start` sets going needs its end in this list, or it would outlive the stream.
    const ends = [
      context.onEvent((event) => {
        if (event.ev === 'position' && event.project === song.id) at = event;
      }),
      song.onChange(() => server.tell(songMessage(song, hits))),
      () => clearInterval(timer),
      () => datagrams?.close(),
      server.close,
    ];
    const began = context.clockMs();
    return {
      song: song.id,
      number: ++streams,
      url: server.url,
      status: () => ({
        connections: server.connections(),
        counters: { seconds: Math.round((context.clockMs() - began) / 1000), ...server.counters() },
      }),
      stop() {
        // Taking the ends out of the list makes a second call do nothing.
        for (const end of ends.splice(0)) end();
      },
    };
  }

  function stop(): void {
    stream?.stop();
    stream = null;
  }

  const syncStream = toolOf({
    name: 'tessik_sync_stream',
    category: 'heavy',
    description: {
      zh: '把播放位置实时告诉这台电脑上的别的软件。只有用户能开关。',
      en: 'Tells other programs on this computer live where the song plays. Only the user can switch it.',
    },
    fields: {
      on: Type.Optional(Type.Boolean()),
      port: Type.Optional(Type.Integer({ minimum: 0, maximum: 65_535 })),
      fps: Type.Optional(oneOf(...(Object.keys(FRAME_RATES) as FrameRate[]))),
      hz: Type.Optional(Type.Integer({ minimum: 1, maximum: 60 })),
      osc: Type.Optional(Type.Integer({ minimum: 0, maximum: 65_535 })),
      transients: Type.Optional(Type.Boolean()),
      renewToken: Type.Optional(Type.Boolean()),
    },
    async run(song, { on, port = 0, fps = '25', hz = 20, osc = 0, transients, renewToken }, { actor, signal }) {
      // Stands before everything else, so agents can't ask for the status either.
      if (isAgent(actor))
        throw refusal(REFUSALS.userOnly, '实时同步流只有用户能开关', 'Only the user can switch the live sync');
      // Has to come before `start`, since a server keeps the token it began with.
      if (renewToken) token = newToken();
      // Switching on also ends what runs, even for another song. Without `on` the stream is left
      // alone and just reported.
      if (on !== undefined) stop();
      if (on) {
        const tracks = transients ? Object.values(song.tables.tracks).filter(({ kind }) => kind === 'audio') : [];
        const hits = await Promise.all(tracks.map(({ id }) => hitsOf(context, song, id, signal)));
        const ticks = hits.flat().map(({ tick }) => tick);
        // Tracks that sound at the same tick give it once: 960, 0 and 0, 480 become 0, 480, 960.
        stream = await start(song, { port, fps, hz, osc, hits: [...new Set(ticks)].sort((a, b) => a - b) });
        // The stream may belong to another song by the time this one closes, so the id is compared
        // then.
        song.onClose(() => stream?.song === song.id && stop());
      }
      if (stream?.song !== song.id) return { enabled: false };
      // The token is told once, to whoever has switched it on.
      return { enabled: true, number: stream.number, ...(on && { url: stream.url }), ...stream.status() };
    },
  });

  return {
    methods: {},
    tools: [syncStream],
    // The timer and the server would keep the process from ending.
    async shutdown() {
      stop();
    },
  };
};
