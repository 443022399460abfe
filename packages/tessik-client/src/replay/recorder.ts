import {
  type EngineEvent,
  type EngineInfo,
  type OpenProject,
  type PackedSnapshot,
  type PackedTables,
  type ProjectSnapshot,
  type Tables,
  unpackTables,
} from '@lumivane/core/music';
import type { PortMessage } from '../wire/index.ts';
import {
  type Emitted,
  FIXTURE_FORMAT,
  type Fixture,
  HANDLE,
  type RecordedReply,
  signature,
  toBase64,
} from './fixture.ts';

export interface RecordingWindow {
  name: string;
  description: string;
  /** Events are kept from here on, in milliseconds of whoever called `heard`. */
  from: number;
  until: number;
}

/** At most one in so many milliseconds of what the engine tells all the time. */
const SPACING: Partial<Record<EngineEvent['ev'], number>> = {
  meters: 120,
  position: 400,
  spectrum: 3000,
  recording: 200,
};

/** What the replay knows without a recording. */
const IS_LIVE =
  /^(host\.|library\.|transport\.(?!state|referenceAb)|project\.(open|create|snapshot|close)$|separate\.)/;

type Heard = Emitted & { at: number };

function tablesOf(packed: PackedTables): Tables {
  const tables = Object.entries(unpackTables(packed)).map(([table, rows]) => [table, Object.fromEntries(rows)]);
  return Object.fromEntries(tables) as Tables;
}

function whole(snapshot: ProjectSnapshot | PackedSnapshot): ProjectSnapshot {
  if (!('packed' in snapshot)) return snapshot;
  const { packed, ...others } = snapshot;
  return { ...others, tables: tablesOf(packed) };
}

/** Listens to a client and its engine, and makes a fixture of what they said about the client's last song. */
export class Recorder {
  #engine: EngineInfo = {};
  #clock = { engineMs: 0, at: 0 };
  #project: OpenProject | undefined;
  #snapshot: ProjectSnapshot | undefined;
  /** What a song shows before its notes are read; its snapshot then holds nothing else. */
  #outline: Tables | undefined;
  readonly #asked = new Map<number, { method: string; params: Record<string, unknown> }>();
  readonly #replies = new Map<string, RecordedReply>();
  readonly #events: Heard[] = [];

  heard(message: PortMessage, at: number): void {
    if (message.t === 'welcome') {
      const { pid: _, clockMs: __, ...engine } = message.engine;
      this.#engine = engine;
      this.#clock = { engineMs: message.clockMs, at };
    } else if (message.t === 'req') {
      const { project: _, ...params } = message.params as Record<string, unknown>;
      this.#asked.set(message.id, { method: message.method, params });
    } else if (message.t === 'res') this.#takeAnswer(message);
    else if (message.t === 'ev') {
      if (message.ev === 'progress' && message.outline) this.#outline = tablesOf(message.outline.packed);
      this.#events.push({ at, ...lean(message) });
    }
  }

  fixture({ name, description, from, until }: RecordingWindow): Fixture {
    if (!this.#project || !this.#snapshot) throw new Error('No song was opened while this listened.');
    const { version } = this.#snapshot;
    const replies = [...this.#replies.values()].map((reply) => this.#withEmits(reply));
    const answered = new Set(replies.map(commitOf));
    // An edit by others counts also when it came before: the snapshot lacks it.
    const isKept = ({ at, ev }: Heard) =>
      at <= until && (ev.ev === 'patch' ? ev.version > version && !answered.has(ev.version) : at >= from);
    const events = this.#events
      .filter(isKept)
      .map((event) => ({ ...event, at: Math.max(0, Math.round(event.at - from)), ev: renamed(event.ev) }));
    return {
      format: FIXTURE_FORMAT,
      name,
      description,
      engine: this.#engine,
      project: { ...this.#project, project: HANDLE },
      startClockMs: Math.round(this.#clock.engineMs + from - this.#clock.at),
      durationMs: Math.round(until - from),
      snapshot: this.#snapshot,
      events: thinned(events).map(this.#withStrips()),
      replies,
    };
  }

  #takeAnswer(message: Extract<PortMessage, { t: 'res' }>): void {
    const asked = this.#asked.get(message.id);
    if (!asked) return;
    this.#asked.delete(message.id);
    const { method, params } = asked;
    if (message.ok && (method === 'project.open' || method === 'project.create'))
      this.#project = message.result as OpenProject;
    if (message.ok && method === 'project.snapshot') {
      const snapshot = whole(message.result as ProjectSnapshot | PackedSnapshot);
      const others = params.notes === true && this.#outline;
      this.#snapshot = others ? { ...snapshot, tables: { ...others, notes: snapshot.tables.notes } } : snapshot;
    }
    if (IS_LIVE.test(method)) return;
    const answer = message.ok
      ? { result: message.result, ...(message.bin && { bin: toBase64(message.bin) }) }
      : { error: message.error };
    // The same edit may be made twice.
    const key = method === 'project.transact' ? `${message.id}` : signature([method, params]);
    this.#replies.set(key, { method, params, ...answer });
  }

  /** Only the first frame of a layout names its strips, and that may have come before the recording. */
  #withStrips(): (event: Heard) => Heard {
    const named = new Set<number>();
    return (event) => {
      const { ev } = event;
      if (ev.ev !== 'meters' || named.has(ev.layout)) return event;
      named.add(ev.layout);
      const first = this.#events.find((known) => known.ev.ev === 'meters' && known.ev.layout === ev.layout)?.ev;
      const { strips, kinds } = first as typeof ev;
      return { ...event, ev: { ...ev, strips, kinds } };
    };
  }

  #withEmits(reply: RecordedReply): RecordedReply {
    const version = commitOf(reply);
    if (version === undefined) return reply;
    const emits = this.#events.filter(({ ev }) => ev.ev === 'patch' && ev.version === version);
    return { ...reply, emits: emits.map(({ ev }) => ({ ev: renamed(ev) })) };
  }
}

/** Of each strip's seven meter values the last three are left out: only some kinds of meters show them. */
function lean({ t: _, bin, ...event }: Extract<PortMessage, { t: 'ev' }>): Emitted {
  let ev = event as EngineEvent;
  let bytes = bin;
  if ('tMs' in ev) ev = { ...ev, tMs: Math.round(ev.tMs) };
  if (ev.ev === 'meters' && ev.extra) {
    const { extra: __, ...rest } = ev;
    ev = rest;
    bytes = bin?.subarray(0, (bin.length * 4) / 7);
  }
  return { ev, ...(bytes && { bin: toBase64(bytes) }) };
}

const renamed = (event: EngineEvent): EngineEvent => ('project' in event ? { ...event, project: HANDLE } : event);

/** The version that a recorded edit has made. */
const commitOf = ({ method, result }: RecordedReply): number | undefined =>
  method === 'project.transact' ? (result as { commit?: { version: number } | null })?.commit?.version : undefined;

function thinned(events: readonly Heard[]): Heard[] {
  const last = new Map<string, Heard>();
  return events.filter((event) => {
    const { ev } = event;
    const kind = ev.ev === 'recording' ? `${ev.ev} ${ev.kind}` : ev.ev;
    const spacing = ev.ev === 'recording' && ev.kind !== 'levels' ? 0 : (SPACING[ev.ev] ?? 0);
    const before = last.get(kind);
    if (before && event.at - before.at < spacing && !isTurn(before.ev, ev)) return false;
    last.set(kind, event);
    return true;
  });
}

/** The playhead starts, stops or jumps, or the meters stand for other strips. */
function isTurn(before: EngineEvent, now: EngineEvent): boolean {
  if (before.ev === 'position' && now.ev === 'position')
    return before.playing !== now.playing || before.jumpGen !== now.jumpGen;
  return before.ev === 'meters' && now.ev === 'meters' && now.layout !== before.layout;
}
