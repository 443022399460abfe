/*
 * Drives the dialog in which a track gets another voice: a model is chosen, applied to the track
 * itself or to a fresh copy, agreed to where the terms require it, and taken back on request. The
 * steps share one store, whose `phase` goes from `idle` through `busy` to `done`, or to `consent`
 * while terms wait for an answer. Applying writes `last` before it calls the engine, and both
 * cancelling and undoing depend on that record. Confirming does nothing unless `last`, `consent`
 * and `agreed` are all set.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Command } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { commitEdit } from '../edits/index.ts';
import { loadList } from '../instruments/library.ts';
import { callLibrary } from '../instruments/port.ts';
import { runProjectTool } from '../session/index.ts';
import type { VoiceModel } from '../state/index.ts';
import {
  CONVERSION_TOOL,
  type ConversionParameters,
  conversionOf,
  hasModel,
  modelName,
  readPendingConsent,
  readVcBackend,
  rememberVoice,
  setVoiceConversion,
  type VcBackend,
  voiceConversionArgs,
} from './conversion.ts';
import { readIssues, type ToolIssue } from './issues.ts';
import { fieldsOf, textOf } from './reading.ts';

export interface ConversionResult {
  name: string;
  info: VoiceModel;
  backend: VcBackend | null;
  issues: ToolIssue[];
}

/**
 * What undoing needs: a track created for the change is removed, while an existing one gets its
 * `former` parameters again.
 */
interface Change {
  trackId: string;
  created: boolean;
  /** The conversion that the track had before. */
  former: ConversionParameters;
}

interface Converting {
  source: string | null;
  form: ConversionParameters & { model: string };
  target: 'new' | 'same';
  phase: 'idle' | 'busy' | 'consent' | 'done';
  status: string;
  error: string | null;
  result: ConversionResult | null;
  consent: ReturnType<typeof readPendingConsent>;
  agreed: boolean;
  last: Change | null;
  cancelled: boolean;
  models: { id: string; name: string }[];
}

const START: Converting = {
  source: null,
  form: { model: '', transpose: 0, indexRate: 0.75, protect: 0.33, rmsMix: 0.25 },
  target: 'new',
  phase: 'idle',
  status: '',
  error: null,
  result: null,
  consent: null,
  agreed: false,
  last: null,
  cancelled: false,
  models: [],
};

/** What the dialog shows in which a track gets another voice. */
export const useConverting = create<Converting>()(() => START);
const { getState: get, setState: set } = useConverting;

/**
 * Resets everything except the list of models, which gains the preselected one if it isn't there
 * yet, so that the form doesn't point at an entry the list lacks.
 */
export const startConverting = (source: string | null, model = ''): void =>
  set(({ models }) => ({
    ...START,
    source,
    form: { ...START.form, model },
    models:
      model && !models.some(({ id }) => id === model) ? [...models, { id: model, name: modelName(model) }] : models,
  }));

interface Picked {
  model?: { id: string; name: string };
  /** Why there is no model. */
  error?: string;
  /** What all voices need; the engine has remembered it. */
  isEncoder?: boolean;
}

/** Lets the user choose the folder of a voice model, and the engine look at it. Null without a folder. */
export async function pickVoiceModel(onLoading = () => {}): Promise<Picked | null> {
  // A platform that can't pick folders yields undefined here and is treated like a picker closed
  // without a choice.
  const path = await useAppStore.getState().platform?.music?.pickDir('voice');
  if (!path) return null;
  // Called only once a folder is chosen, so nothing shows as busy while the picker is open.
  onLoading();
  const answer = await callLibrary('ingest', { path });
  if (!answer.ok && answer.error.code !== 'no_library') return { error: answer.error.message || answer.error.code };
  // Without a library the folder's path itself serves as the model's id, so the model can still be
  // used. Any other failure has already returned above.
  const found = answer.ok ? fieldsOf(answer.result) : { result: 'voice-model', id: path };
  const id = textOf(found.id);
  // Has to come before the next check, whose general message would lose `isEncoder`.
  if (found.kind === 'content-encoder') return { error: tx('这是内容编码器，不是音色模型'), isEncoder: true };
  if (found.result !== 'voice-model' || !id) return { error: tx('这个文件夹不是音色模型') };
  if (answer.ok) void loadList();
  return { model: { id, name: textOf(found.name) || modelName(path) } };
}

/** The same for the dialog. */
export async function loadVoiceModel(): Promise<void> {
  // Kept so that loading returns to the phase it started from: a dialog at `done` is at `done`
  // again afterwards. If no folder is chosen, the state isn't touched at all.
  const { phase } = get();
  const picked = await pickVoiceModel(() => set({ error: null, phase: 'busy', status: tx('载入模型') }));
  if (!picked) return;
  const { model, error = null } = picked;
  set({ phase, status: '', error });
  if (model)
    set(({ form, models }) => ({
      form: { ...form, model: model.id },
      models: models.some(({ id }) => id === model.id) ? models : [...models, model],
    }));
}

/** A copy of a track beside it, with all its clips but without its conversion. */
function copyCommands({ mirror }: ProjectClient, source: string, id: string): Command[] {
  const track = mirror.getRow('tracks', source);
  if (!track) return [];
  const { voiceConversion: _, record: __, ...others } = track;
  const clipIds = mirror.clipIdsOfTrack(source);
  const audioClipIds = mirror.list('audioClips').flatMap((clip) => (clip.trackId === source ? [clip.id] : []));
  const order = mirror.trackOrder();
  // The copy goes in before the track that follows the source, and so lands right beside it. After
  // the last track there is none, and `before` is left out.
  const before = order[order.indexOf(source) + 1];
  // The track comes first because the clip commands name it as their target. Zero deltas keep the
  // clips at their places in time.
  return [
    { cmd: 'addTrack', track: { ...others, id, name: `${track.name} · ${tx('换声')}` }, ...(before && { before }) },
    ...(clipIds.length > 0 ? [{ cmd: 'duplicateClips' as const, clipIds, deltaBars: 0, toTrackId: id }] : []),
    ...(audioClipIds.length > 0
      ? [{ cmd: 'duplicateAudioClips' as const, audioClipIds, deltaTicks: 0, toTrackId: id }]
      : []),
  ];
}

/**
 * Draws again for as long as the id is already among the tracks.
 */
function freshId({ mirror }: ProjectClient): string {
  const id = newId();
  return mirror.trackOrder().includes(id) ? freshId({ mirror } as ProjectClient) : id;
}

export async function applyConversion(project: ProjectClient): Promise<void> {
  const { source, form, target } = get();
  const { model, ...parameters } = form;
  if (!source || !model) return;
  // Clears `cancelled` as well; left over from an earlier run, it would take this one back as soon
  // as the engine replies.
  set({ cancelled: false, error: null, phase: 'busy', status: '' });
  let trackId = source;
  if (target === 'new') {
    set({ status: tx('建新轨道') });
    trackId = freshId(project);
    if (!(await commitEdit(copyCommands(project, source, trackId), tx('换声：新轨道')))) {
      set({ phase: 'idle', status: '', error: tx('没能建新轨道') });
      return;
    }
  }
  const former = target === 'new' ? undefined : conversionOf(project.mirror.getRow('tracks', trackId))?.parameters;
  // `former` was read before the engine touches the track. Where there was no conversion,
  // `modelRef: null` is noted, so that undoing removes the new one.
  set({ last: { trackId, created: target === 'new', former: former ?? { modelRef: null } }, status: tx('载入模型') });
  let refusal = '';
  const reply = await runProjectTool(
    CONVERSION_TOOL,
    voiceConversionArgs(trackId, { ...parameters, modelRef: model }),
    {
      quiet: true,
      onError: (message) => {
        refusal = message;
      },
    },
  );
  // Reads the flag afresh, since it can be set while the call runs. A refused call is undone too,
  // because the new track exists by then.
  if (!reply || get().cancelled) {
    await undoConversion(project);
    // `last` is still set only if undoing failed, and then its own error stays. Otherwise the
    // refusal is shown, or nothing after a cancel.
    set(({ last, error, cancelled }) => {
      const why = cancelled ? null : refusal || tx('没能载入这个模型');
      return { phase: 'idle', status: '', error: last ? error : why };
    });
    return;
  }
  const info = rememberVoice(trackId, reply);
  const consent = readPendingConsent(reply, model);
  set({
    result: {
      name: info.name || modelName(model),
      info,
      backend: readVcBackend(reply),
      issues: readIssues(reply.issues),
    },
    consent,
    agreed: false,
    status: '',
    phase: consent ? 'consent' : 'done',
  });
}

/** The engine can't be stopped while it loads a model; what comes of it is taken back. */
export const cancelConversion = (): void => set({ cancelled: true, status: tx('正在撤回…') });

export async function confirmConversion(project: ProjectClient): Promise<void> {
  const { last, consent, agreed } = get();
  if (!last || !consent || !agreed) return;
  // The agreement holds for the model whose terms were shown. If the track has another by now, the
  // request is dropped instead of confirmed.
  if (!hasModel(project, last.trackId, consent)) {
    set({ phase: 'idle', consent: null, error: tx('这条轨上的模型变了，请重新开始') });
    return;
  }
  set({ phase: 'busy', status: tx('确认'), error: null });
  let refusal = '';
  const reply = await runProjectTool(CONVERSION_TOOL, voiceConversionArgs(last.trackId, { consent: true }), {
    quiet: true,
    onError: (message) => {
      refusal = message;
    },
  });
  if (!reply) {
    // Goes back to the terms, which are still in the store, so the user can try again.
    set({ phase: 'consent', status: '', error: refusal || tx('没能确认') });
    return;
  }
  const news = rememberVoice(last.trackId, reply);
  set(({ result }) => {
    const all = [...(result?.issues ?? []), ...readIssues(reply.issues)];
    // Keyed by code and message, so an issue that both replies report is listed once, at its first
    // place: A, B and then A again give A, B.
    const issues = [...new Map(all.map((issue) => [`${issue.code}\n${issue.message}`, issue])).values()];
    // The second reply may lack the name or the back end; the result then keeps what the first one
    // gave.
    const info = news.name || !result ? news : result.info;
    const backend = readVcBackend(reply) ?? result?.backend ?? null;
    return {
      phase: 'done',
      status: '',
      consent: null,
      result: { name: result?.name || info.name, info, backend, issues },
    };
  });
}

/** Takes the last change back. A former voice that needs the user's agreement waits for it again. */
export async function undoConversion(project: ProjectClient): Promise<void> {
  const { last } = get();
  if (!last) return;
  const { trackId, created, former } = last;
  // Cleared before the wait, so that a second call in the meantime finds nothing to undo. On
  // failure it is put back for another try.
  set({ last: null });
  // For an existing track, any new request for agreement opens in the vocal editor's state, not in
  // this dialog's store.
  const isBack = created
    ? await commitEdit([{ cmd: 'removeTrack', trackId }], tx('撤销换声'))
    : await setVoiceConversion(project, trackId, former, null, { quiet: true });
  if (isBack) set({ phase: 'idle', result: null, consent: null });
  else set({ last, error: tx('没能撤销换声，可以再试一次') });
}
