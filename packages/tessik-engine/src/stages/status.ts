import {
  type ExitItem,
  FLOW_REFUSALS,
  STAGES,
  type StageName,
  type StageStatus,
  type Texts,
} from '@lumivane/core/music';
import { goalsIn } from '../delivery/index.ts';
import { refusal, type Song } from '../engine/index.ts';
import { factsOf } from './facts.ts';
import { keepRecord, newRecord, recordOf, type StageRecord } from './record.ts';
import { singability } from './singing.ts';
import { type Heard, STAGE_TABLE, type Stage } from './table.ts';

export const stageOf = (name: StageName): Stage => STAGE_TABLE[STAGES.indexOf(name)];

/** How far a song's production is, and what takes it further. */
export class Production {
  /** Of the mix, as it was heard last. A song that is opened anew has to be listened to again. */
  private readonly heard = new WeakMap<Song, Heard>();
  private readonly lang: () => keyof Texts;

  constructor(lang: () => keyof Texts) {
    this.lang = lang;
  }

  /** Notes what a tool has found out that the checks ask for. */
  noteRun(song: Song, name: string, reply: unknown): void {
    if (name === 'tessik_bounce_and_probe') {
      const { fullSong, vocalRelLu, version, mixQuality } = reply as {
        fullSong: boolean;
        version: number;
        vocalRelLu?: number;
        mixQuality: { clipping: { clippingSamples: number } };
      };
      const clipped = mixQuality.clipping.clippingSamples;
      if (fullSong) this.heard.set(song, { version, clipped, ...(vocalRelLu !== undefined && { vocalRelLu }) });
    }
    const record = recordOf(song);
    if (name === 'tessik_export_master' && record && (reply as { files: unknown[] }).files.length > 0)
      keepRecord(song, { ...record, mastered: true });
  }

  itemsOf(song: Song, name: StageName, record = recordOf(song) ?? newRecord()): ExitItem[] {
    const lang = this.lang();
    return stageOf(name)
      .checks(factsOf(song), record, this.heard.get(song))
      .map(({ code, ok, warn = false, message, fixHint }) => ({
        ...{ code, ok, warn },
        message: ok ? '' : message[lang],
        ...(!ok && fixHint && { fixHint: fixHint[lang] }),
      }));
  }

  /** What still keeps a stage from ending. */
  failuresOf = (song: Song, name: StageName): ExitItem[] =>
    this.itemsOf(song, name).filter(({ ok, warn }) => !ok && !warn);

  status(song: Song): StageStatus {
    const record = recordOf(song);
    const goals = goalsIn(song);
    const reference = Object.keys(goals).length > 0 ? { reference: { goals } } : {};
    if (!record)
      return {
        ...{ started: false, stage: null, complete: false, exitCheck: null, forced: [] },
        policy: newRecord().policy,
        ...reference,
      };
    const { stage, complete, policy, forced, takenOver } = record;
    const items = this.itemsOf(song, stage, record);
    const sung = singability(factsOf(song), this.lang());
    return {
      ...{ started: true, stage, complete, policy, forced },
      exitCheck: { ok: items.every(({ ok, warn }) => ok || warn), items },
      ...(sung && { singability: sung }),
      ...reference,
      ...(takenOver && { takenOver }),
    };
  }

  /** Begins at the first stage that the song doesn't pass yet; what has begun already goes on. */
  start(song: Song): StageStatus {
    if (!recordOf(song)) {
      const facts = factsOf(song);
      const open = STAGE_TABLE.find(
        ({ name, isNeeded }) => (isNeeded?.(facts) ?? true) && this.failuresOf(song, name).length > 0,
      );
      keepRecord(song, { ...newRecord(), stage: open?.name ?? 'mastering' });
    }
    return this.status(song);
  }

  /** Ends the current stage, or refuses and says what is missing. */
  advance(song: Song): StageStatus {
    const record = this.begun(song);
    const failures = this.failuresOf(song, record.stage);
    if (failures.length > 0) {
      const { zh, en } = stageOf(record.stage).title;
      const list = failures.map(({ message, fixHint }) => (fixHint ? `${message} (${fixHint})` : message)).join('; ');
      throw refusal(FLOW_REFUSALS.notReady, `“${zh}”还没做完：${list}`, `“${en}” isn't finished: ${list}`);
    }
    keepRecord(song, this.next(song, record));
    return this.status(song);
  }

  /** Goes on although checks fail, which only the user's consent allows. */
  force(song: Song): StageStatus {
    const record = this.begun(song);
    keepRecord(song, { ...this.next(song, record), forced: [...new Set([...record.forced, record.stage])] });
    return this.status(song);
  }

  setPolicy(song: Song, { unattendedStall }: { unattendedStall?: unknown }): StageStatus {
    const record = this.begun(song);
    if (typeof unattendedStall === 'boolean') keepRecord(song, { ...record, policy: { unattendedStall } });
    return this.status(song);
  }

  /** The user sends the song back to a stage, and says why. */
  takeOver(song: Song, stage: StageName, reason?: string): StageStatus {
    const record = this.begun(song);
    const from = record.takenOver?.from ?? record.stage;
    const back = { stage, from, ...(reason && { reason: reason.slice(0, 1000) }) };
    keepRecord(song, {
      ...record,
      stage,
      complete: false,
      forced: record.forced.filter((one) => STAGES.indexOf(one) < STAGES.indexOf(stage)),
      takenOver: back,
      mastered: false,
    });
    return this.status(song);
  }

  /** What the user had sent it back for is done: it goes on where it was. */
  handBack(song: Song): StageStatus {
    const { takenOver, ...record } = this.begun(song);
    if (takenOver) keepRecord(song, { ...record, stage: takenOver.from });
    return this.status(song);
  }

  begun(song: Song): StageRecord {
    const record = recordOf(song);
    if (record) return record;
    throw refusal(
      FLOW_REFUSALS.notStarted,
      '这首歌还没有开始分阶段制作（action: start）',
      "This song's stages have not begun (action: start)",
    );
  }

  private next(song: Song, { takenOver, ...record }: StageRecord): StageRecord {
    const facts = factsOf(song);
    const later = STAGE_TABLE.slice(STAGES.indexOf(record.stage) + 1);
    const next = later.find(({ isNeeded }) => isNeeded?.(facts) ?? true);
    if (!next) return { ...record, complete: true };
    // What was sent back is told of until the song is where it was before.
    const isBack = takenOver && STAGES.indexOf(next.name) >= STAGES.indexOf(takenOver.from);
    return { ...record, stage: next.name, ...(takenOver && !isBack && { takenOver }) };
  }
}
