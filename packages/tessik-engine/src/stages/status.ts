/*
 * Moves a song through the stages of STAGE_TABLE and reports how far it has come. The position
 * lives in the song's record, which is read with recordOf and replaced whole with keepRecord,
 * while the last listening to the mix is held by the Production object itself. itemsOf joins the
 * song's facts, its record and what was heard into check results; failuresOf keeps those that
 * block, and start and advance decide by them. look has to be awaited before checks are asked for,
 * and noteRun has to be told of tool runs, or the mix counts as never heard.
 */
import {
  type ExitItem,
  FLOW_REFUSALS,
  REFUSALS,
  SINGING_VERDICTS,
  STAGES,
  type StageName,
  type StageStatus,
  type Texts,
  type VoiceReport,
} from '@lumivane/core/music';
import { goalsIn } from '../delivery/index.ts';
import { type Context, isAgent, oneLine, refusal, type Song, type ToolRun } from '../engine/index.ts';
import { factsOf } from './facts.ts';
import { keepRecord, newRecord, recordOf, type StageRecord } from './record.ts';
import { singability } from './singing.ts';
import { type Heard, STAGE_TABLE, type Stage } from './table.ts';
import { HeardVoices, WordChecks } from './voices.ts';

/** Tools by which agents change how a song is sung. */
const SHAPES_VOICES = new Set([
  'tessik_sculpt_vocal',
  'tessik_insert_breaths',
  'tessik_set_phonemes',
  'tessik_bake_pitch',
  'tessik_surgery_vocal',
]);
/**
 * Counted in UTF-16 units, as slice does. A cut can split a surrogate pair, which is why
 * toWellFormed follows it.
 */
const LONGEST_NOTE = 2000;

/**
 * STAGES and STAGE_TABLE have to be in the same order, because the position in one is the index
 * into the other. An entry out of place would give a stage the checks and title of its neighbour.
 */
export const stageOf = (name: StageName): Stage => STAGE_TABLE[STAGES.indexOf(name)];

/** How far a song's production is, and what takes it further. */
export class Production {
  /** Of the mix, as it was heard last. A song that is opened anew has to be listened to again. */
  private readonly heard = new WeakMap<Song, Heard>();
  /**
   * Filled by noteSinging; itemsOf, status and conclude read from it.
   */
  private readonly voices = new HeardVoices();
  /**
   * Read asynchronously in look, so that itemsOf can take the result without waiting.
   */
  private readonly words: WordChecks;
  /**
   * A function and not a value, so that messages follow the language in force when they are asked
   * for.
   */
  private readonly lang: () => keyof Texts;

  constructor(context: Context) {
    this.lang = context.lang;
    this.words = new WordChecks(context);
  }

  /** Has to be asked before anything else that tells of a song's checks. */
  look = (song: Song): Promise<void> => this.words.read(song);

  /** Notes what a tool has found out that the checks ask for. */
  noteRun({ song, name, actor, reply, edited }: ToolRun): void {
    // Whoever ran the probe, it counts. Singing is different: below, only what agents do is noted.
    if (name === 'tessik_bounce_and_probe') {
      const { fullSong, vocalRelLu, version, mixQuality } = reply as {
        fullSong: boolean;
        version: number;
        vocalRelLu?: number;
        mixQuality: { clipping: { clippingSamples: number } };
      };
      const clipped = mixQuality.clipping.clippingSamples;
      // Listening to some bars leaves the former entry as it is. The version goes along so that a
      // later edit outdates it: heard at 41, a song now at 42 fails mixing.probe.
      if (fullSong) this.heard.set(song, { version, clipped, ...(vocalRelLu !== undefined && { vocalRelLu }) });
    }
    const record = recordOf(song);
    if (isAgent(actor)) this.noteSinging(song, name, reply, edited);
    // An export that wrote no files doesn't count. Spreading the record read above loses nothing,
    // since noteSinging doesn't count this tool and so has kept no newer one.
    if (name === 'tessik_export_master' && record && (reply as { files: unknown[] }).files.length > 0)
      keepRecord(song, { ...record, mastered: true });
  }

  /**
   * A voice's report is noted at whatever stage the song is, but the counts of diagnoses and edits
   * grow only during vocal_synth.
   */
  private noteSinging(song: Song, name: string, reply: unknown, edited: boolean): void {
    const { trackId, version, quality } = reply as { trackId: string; version: number; quality?: VoiceReport };
    const isHeard = name === 'tessik_list_blobs' && quality !== undefined;
    if (isHeard) this.voices.note(song, trackId, version, quality);
    const record = recordOf(song);
    // A voice-shaping tool that changed nothing is not counted as an edit.
    if (record?.stage !== 'vocal_synth' || !(isHeard || (edited && SHAPES_VOICES.has(name)))) return;
    const { diagnoses, edits, ...singing } = record.singing;
    // One run raises one count: from 2 diagnoses and 3 edits, listening leads to 3 and 3, an edit
    // to 2 and 4.
    const counts = isHeard ? { diagnoses: diagnoses + 1, edits } : { diagnoses, edits: edits + 1 };
    keepRecord(song, { ...record, singing: { ...singing, ...counts } });
  }

  /**
   * The default record lets a song be checked before it has begun, which start relies on. The
   * table builds its messages even for checks that pass, so the text of those is emptied here.
   */
  itemsOf(song: Song, name: StageName, record = recordOf(song) ?? newRecord()): ExitItem[] {
    const lang = this.lang();
    return stageOf(name)
      .checks(factsOf(song), record, {
        mix: this.heard.get(song),
        words: this.words.of(song),
        voices: this.voices.of(song),
      })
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
    // Without goals the key is left out altogether, so that spreading it adds nothing.
    const reference = Object.keys(goals).length > 0 ? { reference: { goals } } : {};
    if (!record)
      return {
        ...{ started: false, stage: null, complete: false, exitCheck: null, forced: [] },
        policy: newRecord().policy,
        ...reference,
      };
    const { stage, complete, policy, forced, takenOver, singing } = record;
    // Given the record already read, so that the items belong to the same stage that is reported.
    const items = this.itemsOf(song, stage, record);
    const facts = factsOf(song);
    const sung = singability(facts, stage, this.lang());
    const renderWarnings = [...this.voices.of(song).values()].flatMap((voice) => voice.renderWarnings);
    // exitCheck.ok follows the same rule as failuresOf: a failed check that only warns doesn't
    // count. It is therefore true just when advance would let the song pass.
    return {
      ...{ started: true, stage, complete, policy, forced },
      exitCheck: { ok: items.every(({ ok, warn }) => ok || warn), items },
      ...(sung && { singability: sung }),
      ...(facts.vocals.length > 0 && {
        vocalSynth: { ...singing, renderWarnings },
        voiceQuality: this.voices.told(song),
      }),
      ...reference,
      ...(takenOver && { takenOver }),
    };
  }

  /** Begins at the first stage that the song doesn't pass yet; what has begun already goes on. */
  start(song: Song): StageStatus {
    // Calling it again is harmless to the position: with a record in place only the status is
    // returned.
    if (!recordOf(song)) {
      const facts = factsOf(song);
      // Say blueprint and composition pass, there are no vocals and two tracks sound in the
      // loudest section: lyric isn't needed, so the song begins at arrangement. A stage without
      // checks is never chosen, as it has no failure.
      const open = STAGE_TABLE.find(
        ({ name, isNeeded }) => (isNeeded?.(facts) ?? true) && this.failuresOf(song, name).length > 0,
      );
      // If nothing fails, the song still gets a stage to stand on, the last one.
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
      // A failure with a hint reads like "There are no tracks yet (Add them and their sounds with
      // addTrack in tessik_edit)".
      const list = failures.map(({ message, fixHint }) => (fixHint ? `${message} (${fixHint})` : message)).join('; ');
      throw refusal(FLOW_REFUSALS.notReady, `“${zh}”还没做完：${list}`, `“${en}” isn't finished: ${list}`);
    }
    keepRecord(song, this.next(song, record));
    return this.status(song);
  }

  /** Goes on although checks fail, which only the user's consent allows. */
  force(song: Song): StageStatus {
    const record = this.begun(song);
    // The checks aren't asked here; the stage is remembered as forced instead. The set matters at
    // the last stage, where the record stays put, so that forcing twice would list it twice.
    keepRecord(song, { ...this.next(song, record), forced: [...new Set([...record.forced, record.stage])] });
    return this.status(song);
  }

  /**
   * Anything but a boolean leaves the policy as it was and still returns the status, without a
   * refusal.
   */
  setPolicy(song: Song, { unattendedStall }: { unattendedStall?: unknown }): StageStatus {
    const record = this.begun(song);
    if (typeof unattendedStall === 'boolean') keepRecord(song, { ...record, policy: { unattendedStall } });
    return this.status(song);
  }

  /** Keeps how the singing came out, once somebody has listened to it as it is. */
  conclude(
    song: Song,
    { verdict, note, regressionNote }: { verdict: unknown; note: unknown; regressionNote?: unknown },
    actor: string,
  ): StageStatus {
    const record = this.begun(song);
    // Searching the list turns an unknown value into a typed verdict, or undefined.
    const known = SINGING_VERDICTS.find((one) => one === verdict);
    if (!known || typeof note !== 'string') {
      const verdicts = SINGING_VERDICTS.join(', ');
      throw refusal(
        REFUSALS.badRequest,
        `要给 note 和 verdict：${verdicts}`,
        `A note and a verdict are needed: ${verdicts}`,
      );
    }
    // Found by its code, which has to stay the same as in vocalChecks. If no item bore it, nothing
    // would count as unheard and the conclusion would be taken.
    const unheard = this.itemsOf(song, 'vocal_synth', record).find(
      ({ code, ok }) => code === 'vocal_synth.heard' && !ok,
    );
    if (record.stage !== 'vocal_synth' || unheard)
      throw refusal(
        FLOW_REFUSALS.notReady,
        unheard ? '先用 tessik_list_blobs 听这一版' : '现在不是人声合成阶段',
        unheard ? 'Listen to this version with tessik_list_blobs first' : 'The song is not at the stage of singing',
      );
    // A regressionNote of nothing but spaces counts as none.
    const why = typeof regressionNote === 'string' ? regressionNote.trim() : '';
    const worse = this.voices.worse(song).map(({ name }) => oneLine(name));
    if (worse.length > 0 && !why)
      throw refusal(
        FLOW_REFUSALS.notReady,
        `比第一次听的时候差了：${worse.join('、')}。改回去，或者在 regressionNote 里说明原因`,
        `Worse than at the first listening: ${worse.join(', ')}. Mend it, or say why in regressionNote`,
      );
    const text = [note.trim(), why].filter(Boolean).join('\n').slice(0, LONGEST_NOTE).toWellFormed();
    const conclusion = { verdict: known, note: text, by: actor, version: song.version };
    // The stage stays where it is: a conclusion is only recorded, and advance has to be called to
    // go on.
    keepRecord(song, { ...record, singing: { ...record.singing, conclusion } });
    return this.status(song);
  }

  /** The user lives with the problems that a conclusion tells of, or has the singing done again. */
  arbitrate(song: Song, decision: unknown, reason: string | undefined): StageStatus {
    const record = this.begun(song);
    const { conclusion } = record.singing;
    // Asked before the decision is looked at, so rejecting needs a conclusion too.
    if (!conclusion) throw refusal(FLOW_REFUSALS.notReady, '歌声还没有结论', 'There is no conclusion yet');
    if (decision === 'reject') return this.takeOver(song, 'vocal_synth', reason);
    if (decision !== 'accept')
      throw refusal(REFUSALS.badRequest, 'decision 是 accept 或 reject', 'decision is accept or reject');
    // The reason comes last and is what the cut takes first: after a note of 1990 characters and
    // the line break, 9 characters of it remain.
    const note = [conclusion.note, reason].filter(Boolean).join('\n').slice(0, LONGEST_NOTE).toWellFormed();
    // Verdict and version stay those of the conclusion; only the note grows and the user becomes
    // its author.
    keepRecord(song, { ...record, singing: { ...record.singing, conclusion: { ...conclusion, note, by: 'human' } } });
    return this.status(song);
  }

  /** The user sends the song back to a stage, and says why. */
  takeOver(song: Song, stage: StageName, reason?: string): StageStatus {
    const record = this.begun(song);
    // Sent back twice, the song keeps its first origin: from mixing to composition and then to
    // lyric, handBack still returns it to mixing.
    const from = record.takenOver?.from ?? record.stage;
    const back = { stage, from, ...(reason && { reason: reason.slice(0, 1000) }) };
    const { conclusion, ...counts } = record.singing;
    // Going back to vocal_synth or before it drops the conclusion, as the voices are to be sung
    // again. The counts of diagnoses and edits are kept either way.
    const isSungAnew = STAGES.indexOf(stage) <= STAGES.indexOf('vocal_synth');
    // Stages from the target on have to be passed anew, so their forced marks go and the master
    // has to be exported again. With lyric and arrangement forced, going back to arrangement
    // leaves only lyric.
    keepRecord(song, {
      ...record,
      stage,
      complete: false,
      forced: record.forced.filter((one) => STAGES.indexOf(one) < STAGES.indexOf(stage)),
      takenOver: back,
      singing: isSungAnew ? counts : record.singing,
      mastered: false,
    });
    return this.status(song);
  }

  /** What the user had sent it back for is done: it goes on where it was. */
  handBack(song: Song): StageStatus {
    // Taking takenOver out of the record is what ends the detour. A song that was complete before
    // is not so again by this: takeOver cleared that, and advance has to set it.
    const { takenOver, ...record } = this.begun(song);
    if (takenOver) keepRecord(song, { ...record, stage: takenOver.from });
    return this.status(song);
  }

  /**
   * Guards the methods that need a record. They refuse instead of beginning by themselves, so that
   * start alone picks the first stage.
   */
  begun(song: Song): StageRecord {
    const record = recordOf(song);
    if (record) return record;
    throw refusal(
      FLOW_REFUSALS.notStarted,
      '这首歌还没有开始分阶段制作（action: start）',
      "This song's stages have not begun (action: start)",
    );
  }

  /**
   * Only works out the record; advance and force keep it. Stages that the song doesn't need are
   * passed over.
   */
  private next(song: Song, { takenOver, ...record }: StageRecord): StageRecord {
    const facts = factsOf(song);
    const later = STAGE_TABLE.slice(STAGES.indexOf(record.stage) + 1);
    const next = later.find(({ isNeeded }) => isNeeded?.(facts) ?? true);
    // The stage stays at the last one here, and takenOver is dropped with it.
    if (!next) return { ...record, complete: true };
    // What was sent back is told of until the song is where it was before.
    const isBack = takenOver && STAGES.indexOf(next.name) >= STAGES.indexOf(takenOver.from);
    // Sent back from mixing to lyric, the song keeps takenOver while it passes arrangement and
    // loses it on reaching mixing. The comparison is not for equality because the origin itself
    // may be skipped, for instance once the vocals are gone.
    return { ...record, stage: next.name, ...(takenOver && !isBack && { takenOver }) };
  }
}
