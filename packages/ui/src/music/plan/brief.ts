import { getLang, tx } from '@lumivane/core/i18n';
import {
  type BriefGroup,
  type BriefIssue,
  type BriefState,
  ENGINE_ERRORS,
  type ProvenanceMark,
  type StageName,
  TessikError,
} from '@lumivane/core/music';
import { create } from 'zustand';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import {
  canRunMusicTools,
  currentProject,
  type Fields,
  fieldsOf,
  listOf,
  musicRequest,
  numberOf,
  reportMusicError,
  stageRequest,
  textOf,
  textsOf,
} from '../session/index.ts';
import { type VocalAsset, vocalAssetsOf } from '../singers/index.ts';
import { applyEdits, type BriefEdits, editsOf, sameJson, valueAt } from './fields.ts';
import { finishTyping, forgetEdits, rememberEdits, unsavedEdits, unsavedMarks } from './unsaved.ts';

export type SeedReport =
  | { error: string }
  | {
      name: string;
      contradictions: { field: string; note: string }[];
      unmapped: { from: string; reason: string }[];
      notes: string[];
    };

export interface BriefStore {
  /** The song that all this is of. */
  song: string | null;
  groups: readonly BriefGroup[];
  /** The engine's brief as it was last read. A read that fails leaves it: the next one is merged from it. */
  read: BriefState | null;
  /** What the user has written, with what is not saved yet. */
  draft?: Fields;
  loading: boolean;
  /** Why the last changes are not in the song's file. */
  saveError: string | null;
  banks: VocalAsset[];
  checked: BriefIssue[] | null;
  validating: boolean;
  view: { stage: string; text: string; rev: number } | null;
  viewStage?: StageName;
  seed: SeedReport | null;
  seedBusy: boolean;
}

const FRESH: Omit<BriefStore, 'song' | 'groups'> = {
  read: null,
  draft: undefined,
  loading: false,
  saveError: null,
  banks: [],
  checked: null,
  validating: false,
  view: null,
  viewStage: undefined,
  seed: null,
  seedBusy: false,
};

export const useBriefStore = create<BriefStore>()(() => ({ ...FRESH, song: null, groups: [] }));
const set = useBriefStore.setState;

const VALIDATE_MS = 400;
const SAVE_MS = 500;
const langNow = () => (getLang() === 'zh' ? 'zh' : 'en');

export function readBriefState(reply: unknown): BriefState | null {
  const fields = fieldsOf(reply);
  if (!fields) return null;
  const brief = fieldsOf(fields.brief) ?? {};
  return {
    hasBrief: fields.hasBrief === true,
    started: fields.started !== false,
    brief,
    userWritten: fieldsOf(fields.userWritten) ?? brief,
    provenance: (fieldsOf(fields.provenance) ?? {}) as Record<string, ProvenanceMark>,
    briefRev: numberOf(fields.briefRev) ?? 0,
    changes: listOf(fields.changes).map(({ rev, by, fields: changed }) => ({
      rev: numberOf(rev) ?? 0,
      by: textOf(by) as ProvenanceMark,
      fields: textsOf(changed),
    })),
  };
}

/** The open song's path. The brief of another one makes room for it. */
function openSong(): string | null {
  const song = currentProject()?.path ?? null;
  if (song === useBriefStore.getState().song) return song;
  clearTimeout(validation);
  validations++;
  reads++;
  if (song) finishTyping(song);
  set({ ...FRESH, song, ...(song && { draft: applyEdits({}, unsavedEdits(song)) }) });
  return song;
}

let reads = 0;

/** Takes a brief that the engine has told, and lays what isn't saved yet over it. */
function takeBrief(song: string, read: BriefState): void {
  const { read: former, checked } = useBriefStore.getState();
  const edits = unsavedEdits(song);
  set({ read, draft: applyEdits(read.userWritten, edits) });
  if (!checked || !sameJson(former?.userWritten, read.userWritten)) scheduleValidation();
}

/** Reads the brief anew. What the user has changed stays, and is saved once the engine can. */
export async function loadBrief(): Promise<void> {
  const song = openSong();
  if (!song) return;
  const own = ++reads;
  set({ loading: true });
  const { groups } = useBriefStore.getState();
  const [schema, reply] = await Promise.all([
    groups.length > 0 ? null : musicRequest<{ groups: BriefGroup[] }>('agent.briefSchema', {}, { quiet: true }),
    stageRequest({ action: 'brief' }, { quiet: true }),
  ]);
  if (schema?.groups) set({ groups: schema.groups });
  if (own !== reads) return;
  set({ loading: false });
  const read = readBriefState(reply);
  if (read) takeBrief(song, read);
  if (Object.keys(unsavedEdits(song)).length > 0) void saveBrief();
}

const isDisconnected = (error: unknown): boolean =>
  error instanceof TessikError && error.code === ENGINE_ERRORS.disconnected;

let saving: Promise<void> | null = null;
let saveTimer: ReturnType<typeof setTimeout> | undefined;

/** The changes that the engine takes. Those it finds fault with wait, marked as bad, and don't keep the others back. */
async function withoutFaults(written: Fields, edits: BriefEdits): Promise<BriefEdits> {
  const brief = applyEdits(written, edits);
  const reply = await musicRequest<Fields>('agent.validateBrief', { brief }, { quiet: true });
  const bad = listOf(reply?.issues).flatMap(({ severity, field }) => (severity === 'error' ? textOf(field) : []));
  const groupOf = (path: string) => path.split('.')[0];
  // Where the fault lies between two fields, the one that was changed may not be the one that is named.
  const isBad = (path: string) =>
    bad.some((field) => field === path || (!(field in edits) && groupOf(field) === groupOf(path)));
  return Object.fromEntries(Object.entries(edits).filter(([path]) => !isBad(path)));
}

async function save(): Promise<void> {
  const project = currentProject();
  if (!project || !canRunMusicTools()) return;
  const { path: song } = project;
  const edits = unsavedEdits(song);
  if (Object.keys(edits).length === 0) return;
  try {
    // Another window may have written meanwhile.
    const now = readBriefState(await project.stage({ action: 'brief' }, 'human'));
    if (!now) return;
    const ready = await withoutFaults(now.userWritten, edits);
    if (Object.keys(ready).length === 0) return;
    const args = { brief: applyEdits(now.userWritten, ready), provenance: unsavedMarks(song) };
    const reply = readBriefState(await project.stage({ action: 'set_brief', ...args }, 'human'));
    // The engine may die before it saves by itself.
    await project.save();
    forgetEdits(song, ready);
    if (useBriefStore.getState().song !== song) return;
    reads++;
    set({ saveError: null, loading: false });
    if (reply) takeBrief(song, reply);
  } catch (error) {
    // While the engine starts anew there is nothing to tell: the next reading saves again.
    if (!isDisconnected(error) && useBriefStore.getState().song === song) set({ saveError: cleanErrorText(error) });
  }
}

/** Brings what the user has changed into the song's file. One at a time, and once more for what came meanwhile. */
export async function saveBrief(): Promise<void> {
  clearTimeout(saveTimer);
  while (saving) await saving;
  saving = save().finally(() => {
    saving = null;
  });
  await saving;
}

/** Changes fields of the user's part; null takes one away. `marks` tells where they come from when the user hasn't written them. */
export function editBrief(edits: BriefEdits, marks?: Record<string, ProvenanceMark>): void {
  const song = openSong();
  if (!song) return;
  rememberEdits(song, edits, marks);
  set(({ draft = {} }) => ({ draft: applyEdits(draft, edits) }));
  scheduleValidation();
  clearTimeout(saveTimer);
  saveTimer = setTimeout(() => void saveBrief(), SAVE_MS);
}

let validations = 0;
let validation: ReturnType<typeof setTimeout> | undefined;

function scheduleValidation(): void {
  clearTimeout(validation);
  validation = setTimeout(() => void validateBriefDraft(), VALIDATE_MS);
}

/** Lets the engine look for what can't be, or can't be sung. Only the latest answer counts. */
export async function validateBriefDraft(): Promise<void> {
  clearTimeout(validation);
  const own = ++validations;
  const { draft } = useBriefStore.getState();
  if (!draft || Object.keys(draft).length === 0) {
    set({ checked: null, validating: false });
    return;
  }
  set({ validating: true });
  const assets = fieldsOf(fieldsOf(draft.vocal)?.voicebank) ? await loadVoicebanks() : undefined;
  const params = { brief: draft, ...(assets !== undefined && { assets }) };
  const reply = await musicRequest<Fields>('agent.validateBrief', params, { quiet: true });
  if (own !== validations) return;
  const checked = listOf(reply?.issues).map(({ field, severity, message }) => ({
    field: textOf(field),
    severity: severity === 'error' ? ('error' as const) : ('warn' as const),
    message: textOf(message),
  }));
  set({ checked, validating: false });
}

/** The singing voices that this computer has; none where the engine doesn't sing. */
async function loadVoicebanks(): Promise<unknown> {
  const assets = await musicRequest('assets.list', { args: { types: ['voicebank'] } }, { quiet: true });
  set({ banks: vocalAssetsOf(assets) });
  return assets;
}

/** What the agents of a stage read of the brief. */
export async function loadBriefView(chosen?: StageName): Promise<void> {
  if (chosen) set({ viewStage: chosen });
  const { viewStage: stage, song } = useBriefStore.getState();
  const args = { action: 'brief_view', ...(stage && { stage }), lang: langNow() };
  const reply = fieldsOf(await stageRequest(args, { quiet: true }));
  const now = useBriefStore.getState();
  if (now.song !== song || now.viewStage !== stage) return;
  const view = reply && {
    stage: textOf(reply.stage) || stage || '',
    text: textOf(reply.view),
    rev: numberOf(reply.briefRev) ?? 0,
  };
  set({ view });
}

async function readSeed(): Promise<SeedReport | null> {
  const picked = await useAppStore.getState().platform?.music?.deliver?.pickReference?.();
  if (!picked) return null;
  if ('error' in picked) return { error: picked.error };
  const { name, analysis, measure = null, styleBrief = null } = picked;
  const song = openSong();
  const reply = await musicRequest<Fields>('agent.briefSeed', {
    analysis,
    measure,
    styleBrief,
    referenceDir: name,
    lang: langNow(),
  });
  const seed = fieldsOf(reply?.seed);
  const brief = fieldsOf(seed?.brief);
  if (reply?.ok === false || !seed || !brief) return { error: textOf(reply?.error) || 'seed' };
  if (song !== openSong()) return null;
  // What the user has written stands; a reference may take the place of another one.
  const { read, draft } = useBriefStore.getState();
  const marks = { ...read?.provenance, ...unsavedMarks(song ?? '') };
  const isOwn = (path: string) => valueAt(draft, path) !== undefined && (marks[path] ?? 'user') === 'user';
  const openOnly = <T>(fields: Record<string, T>): Record<string, T> =>
    Object.fromEntries(Object.entries(fields).filter(([path]) => !isOwn(path)));
  editBrief(openOnly(editsOf(brief)), openOnly((fieldsOf(seed.provenance) ?? {}) as typeof marks));
  useAppStore.getState().showToast(tx('已导入参考曲种子'));
  return {
    name,
    contradictions: listOf(seed.contradictions).map(({ field, note }) => ({
      field: textOf(field),
      note: textOf(note),
    })),
    unmapped: listOf(seed.unmapped).map(({ from, reason }) => ({ from: textOf(from), reason: textOf(reason) })),
    notes: textsOf(seed.notes),
  };
}

/** Begins the brief with what an analysis has found in another song. */
export async function importReferenceSeed(): Promise<void> {
  if (!useAppStore.getState().platform?.music?.deliver?.pickReference) return;
  set({ seedBusy: true, seed: null });
  try {
    const seed = await readSeed();
    if (seed) set({ seed });
  } catch (error) {
    reportMusicError(error);
  } finally {
    set({ seedBusy: false });
  }
}
