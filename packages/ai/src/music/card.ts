import { isRecord } from '@lumivane/core/formats';
import { translated, tx } from '@lumivane/core/i18n';
import { BRIEF_FIELDS, type CommandName } from '@lumivane/core/music';

type Args = Record<string, unknown>;

export interface CardNames {
  /** A chat can be read, and its cards answered, where the song isn't in sight. */
  song?: string;
  /** Undefined for a track that isn't there, or not yet. */
  track?(id: string): string | undefined;
  /** A sound of the built-in bank. */
  sound?(program: number, bank: number): string | undefined;
}

const LONGEST_NAME = 60;
const MOST_NAMES = 3;

/** Signs that turn the order of the letters around, or show nothing, so that a text reads as another one. */
const MISLEADING = /[\p{Cc}\u00ad\u061c\u200b\u200e\u200f\u202a-\u202e\u2060-\u206f\ufeff]/gu;

const oneLine = (text: string) => text.replace(/\s+/g, ' ').replace(MISLEADING, '').trim();
/** Two paths that differ must look different. */
const pathText = (path: string) =>
  JSON.stringify(path).replace(MISLEADING, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

/** Names come from files of others: they stay on one line, and can't push the rest out of sight. */
function nameText(name: string): string {
  const line = oneLine(name);
  const characters = [...line.slice(0, 2 * LONGEST_NAME + 1)];
  return characters.length > LONGEST_NAME ? `${characters.slice(0, LONGEST_NAME).join('')}…` : line;
}

const COMMANDS: Record<CommandName, () => string> = {
  addTrack: () => tx('新建轨道'),
  removeTrack: () => tx('删除轨道'),
  updateTrack: () => tx('修改轨道'),
  moveTrack: () => tx('移动轨道'),
  setTrackRecord: () => tx('设置录音'),
  writeBarClip: () => tx('写片段'),
  moveClips: () => tx('移动片段'),
  duplicateClips: () => tx('复制片段'),
  splitClip: () => tx('切开片段'),
  mergeClips: () => tx('合并片段'),
  deleteClips: () => tx('删除片段'),
  realizeClips: () => tx('把动机变成音符'),
  addNotes: () => tx('添加音符'),
  moveNotes: () => tx('移动音符'),
  resizeNotes: () => tx('改音符长短'),
  setNoteProps: () => tx('修改音符'),
  setNotes: () => tx('修改音符'),
  deleteNotes: () => tx('删除音符'),
  setPhonemeOverride: () => tx('修改发音'),
  addAudioClip: () => tx('放入声音'),
  updateAudioClip: () => tx('修改声音'),
  duplicateAudioClips: () => tx('复制声音'),
  splitAudioClip: () => tx('切开声音'),
  deleteAudioClips: () => tx('删除声音'),
  setMetadata: () => tx('修改歌曲信息'),
  setTempo: () => tx('修改速度'),
  setMeters: () => tx('修改拍号'),
  setTotalBars: () => tx('修改长度'),
  addSection: () => tx('添加段落'),
  updateSection: () => tx('修改段落'),
  deleteSection: () => tx('删除段落'),
  setChords: () => tx('写和弦'),
  setMotif: () => tx('写动机'),
  deleteMotif: () => tx('删除动机'),
  setGroove: () => tx('写律动'),
  deleteGroove: () => tx('删除律动'),
  addTransition: () => tx('添加过渡'),
  removeTransitions: () => tx('删除过渡'),
  setStrip: () => tx('调整通道'),
  addInsert: () => tx('添加效果'),
  updateInsert: () => tx('调整效果'),
  removeInsert: () => tx('删除效果'),
  moveInsert: () => tx('移动效果'),
  setSend: () => tx('调整发送'),
  removeSend: () => tx('删除发送'),
  addBus: () => tx('新建总线'),
  removeBus: () => tx('删除总线'),
  mixer: () => tx('调整混音台'),
  addPoints: () => tx('添加自动化点'),
  updatePoints: () => tx('修改自动化点'),
  deletePoints: () => tx('删除自动化点'),
  replaceLaneRange: () => tx('重写一段自动化'),
  setLane: () => tx('开关自动化'),
  deleteLane: () => tx('删除自动化'),
};

/** What an agent does with the stages of the song. */
const STAGE_ACTIONS = new Map<unknown, () => string>([
  ['start', () => tx('开始分阶段制作')],
  ['advance', () => tx('进入下一个阶段')],
  ['set_brief', () => tx('写下制作方案')],
  ['set_reference_goals', () => tx('定下参考目标')],
]);

/** The fields of a production brief by their names. */
function briefLines(brief: unknown): string[] {
  const describer = new Describer({}, [], {});
  return BRIEF_FIELDS.flatMap(({ path, name }) => {
    const value = path.split('.').reduce((inner, part) => (isRecord(inner) ? inner[part] : undefined), brief);
    return value === undefined ? [] : [`${translated(name)}: ${describer.value('', value)}`];
  });
}

const commandsOf = ({ commands }: Args): Args[] => (Array.isArray(commands) ? commands.filter(isRecord) : []);
const commandName = (cmd: unknown) =>
  Object.hasOwn(COMMANDS, String(cmd)) ? COMMANDS[cmd as CommandName]() : nameText(String(cmd));

function barsText({ startBar, endBar }: Args): string | undefined {
  if (typeof startBar !== 'number' || typeof endBar !== 'number') return undefined;
  if (startBar === endBar) return tx('第 {n} 小节', { n: startBar });
  return tx('第 {from}–{to} 小节', { from: startBar, to: endBar });
}

/** A change of meter or tempo, as musicians write it. */
function timelineText({ bar, numerator, denominator, position, bpm, ...others }: Args): string | undefined {
  if (Object.keys(others).length > 0) return undefined;
  const from = isRecord(position) && Object.keys(position).length === 1 ? position.bar : bar;
  const change = typeof bpm === 'number' ? `${bpm} BPM` : `${numerator}/${denominator}`;
  const isWhole = typeof bpm === 'number' || (typeof numerator === 'number' && typeof denominator === 'number');
  return isWhole && typeof from === 'number' ? `${barsText({ startBar: from, endBar: from })} ${change}` : undefined;
}

/** How many notes the bars of a clip hold. */
const notesIn = (bars: unknown[]): number =>
  bars.reduce<number>((sum, bar) => sum + (isRecord(bar) && Array.isArray(bar.notes) ? bar.notes.length : 0), 0);

/** A call's arguments on one line each: notes are counted, and whatever names a file stands there whole. */
class Describer {
  readonly #paths: ReadonlySet<string>;
  readonly #names: CardNames;
  /** Tracks that the same call makes, by the ids that it gives them. */
  readonly #made = new Map<string, string>();

  constructor(args: Args, pathParams: readonly string[], names: CardNames) {
    this.#paths = new Set(pathParams.map((param) => param.split('[].').at(-1)!));
    this.#names = names;
    for (const { track } of commandsOf(args))
      if (isRecord(track) && typeof track.id === 'string') this.#made.set(track.id, String(track.name ?? track.id));
  }

  track = (id: string): string => nameText(this.#names.track?.(id) ?? this.#made.get(id) ?? id);

  /** The tracks that a call is about, each once. */
  tracks(args: Args): string[] {
    const ids = [args, ...commandsOf(args)].flatMap(({ trackId, stripId, track }) => {
      if (isRecord(track)) return typeof track.name === 'string' ? [nameText(track.name)] : [];
      const id = trackId ?? stripId;
      return typeof id === 'string' ? [this.track(id)] : [];
    });
    return [...new Set(ids)];
  }

  /** What a track would play, where its number alone says that; a preset's name is only the agent's word for it. */
  sound({ engine, preset: _, program, bank = 0, ...others }: Args): string | undefined {
    if (engine !== 'synth' || typeof program !== 'number' || typeof bank !== 'number') return undefined;
    const known = Object.keys(others).length === 0 ? this.#names.sound?.(program, bank) : undefined;
    return known && nameText(known);
  }

  value(name: string, value: unknown): string {
    if (typeof value === 'string') {
      if (this.#paths.has(name) || /(^p|P)aths?$/.test(name)) return pathText(value);
      if (name === 'trackId' || name === 'toTrackId') return this.track(value);
      return oneLine(value);
    }
    if (Array.isArray(value)) {
      if (name === 'bars' && value.some(isRecord)) return tx('{n} 个音符', { n: notesIn(value) });
      return value.map((item) => this.value(name, item)).join(', ');
    }
    if (isRecord(value))
      return (name === 'instrument' && this.sound(value)) || timelineText(value) || `{ ${this.fields(value)} }`;
    return String(value);
  }

  /** What speaks for itself needs no name of its argument. */
  field(name: string, value: unknown): string {
    const shown = this.value(name, value);
    const isPlain =
      name === 'name' ||
      name === 'trackId' ||
      (Array.isArray(value) && (name === 'bars' || value.every((one) => isRecord(one) && timelineText(one))));
    return isPlain ? shown : `${nameText(name)}: ${shown}`;
  }

  fields(record: Args): string {
    const { startBar, endBar, track, ...others } = record;
    const bars = barsText(record);
    const named = isRecord(track) ? { ...track, ...(track.name !== undefined && { id: undefined }) } : { track };
    const rest = bars ? others : { startBar, endBar, ...others };
    const parts = Object.entries({ ...named, ...rest })
      .filter(([, value]) => value !== undefined && value !== null)
      .map(([name, value]) => this.field(name, value));
    return [...parts, ...(bars ? [bars] : [])].join(', ');
  }

  lines(args: Args): string[] {
    return Object.entries(args).flatMap(([name, value]) => {
      if (value === undefined || value === null) return [];
      if (name !== 'commands' || !Array.isArray(value)) return [`${nameText(name)}: ${this.value(name, value)}`];
      return value.filter(isRecord).map(({ cmd, ...fields }, index) => {
        return `${index + 1}. ${commandName(cmd)} · ${this.fields(fields)}`;
      });
    });
  }
}

/** The approval card of a call; its title names the tracks that would change. */
export function musicCard(
  { label, pathParams }: { label: string; pathParams: readonly string[] },
  args: Args,
  names: CardNames = {},
): { title: string; detail: string } {
  const describer = new Describer(args, pathParams, names);
  const tracks = describer.tracks(args);
  const named = tracks.slice(0, MOST_NAMES).join(tx('、'));
  const all = tracks.length > MOST_NAMES ? tx('{names} 等 {n} 条轨道', { names: named, n: tracks.length }) : named;
  const song = names.song ? [tx('歌曲：{name}', { name: nameText(names.song) })] : [];
  const action = STAGE_ACTIONS.get(args.action)?.();
  if (action) {
    const { action: _, brief, ...rest } = args;
    return {
      title: `${label} · ${action}`,
      detail: [...song, ...briefLines(brief), ...describer.lines(rest)].join('\n'),
    };
  }
  return { title: all ? `${label} · ${all}` : label, detail: [...song, ...describer.lines(args)].join('\n') };
}

/** What a call changes, in the few words that the chat has room for. */
export function musicCallSummary(args: Args): string | undefined {
  const text = (value: unknown) => (typeof value === 'string' && value.trim() ? nameText(value) : undefined);
  const commands = commandsOf(args);
  const kinds = [...new Set(commands.map(({ cmd }) => commandName(cmd)))].slice(0, MOST_NAMES).join(tx('、'));
  const made = commands.flatMap(({ track }) => (isRecord(track) ? (text(track.name) ?? []) : []));
  return (
    STAGE_ACTIONS.get(args.action)?.() ??
    text(args.label) ??
    ([kinds, made.join(tx('、'))].filter(Boolean).join(' ') || barsText(args))
  );
}
