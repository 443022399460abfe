/*
 * Turns the settings of a track's voice conversion into arguments for one engine tool, and reads
 * the replies and the stored track rows back into typed values. Changing a conversion runs the
 * tool, keeps the voice that the reply describes in the vocal editor's state under the track's id,
 * and tells the issues. If the change named a model and the reply waits for agreement, a consent
 * request goes into the same state. That request takes its name, owner and licence from the voice
 * kept there, so a reply has to be remembered before the request is opened.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { runProjectTool, type ToolOptions } from '../session/index.ts';
import { clamp, useVocalEditor, type VoiceConsent, type VoiceModel } from '../state/index.ts';
import { tellIssues } from './issues.ts';
import { fieldsOf, listOf, numberOf, textOf, textsOf } from './reading.ts';

export const CONVERSION_TOOL = 'tessik_set_voice_conversion';

type Song = Pick<ProjectClient, 'mirror'>;

export interface ConversionParameters {
  /** Null for the one that the model prefers. */
  speakerId?: number | null;
  seed?: number;
  /** Null takes the conversion away. */
  modelRef?: unknown;
  /** Semitones. */
  transpose?: number;
  indexRate?: number;
  protect?: number;
  rmsMix?: number;
  bypass?: boolean;
  /** Only ever from the user's own confirmation; false withdraws it. */
  consent?: boolean;
  backend?: string;
}

/**
 * Rounds, and lifts anything negative to zero: 2.6 gives 3 and -3 gives 0.
 */
const wholeFromZero = (value: number) => Math.max(0, Math.round(value));
/**
 * Limits the value first and then keeps two decimals: with a `most` of 0.5, 0.337 becomes 0.34 and
 * 0.8 becomes 0.5.
 */
const share = (value: number, most: number) => Math.round(clamp(value, 0, most) * 100) / 100;

/**
 * Undefined fields are left out while null is sent, and the two must not be mixed up: `modelRef:
 * null` takes the conversion away, but without `modelRef` the call says nothing about the model.
 * Fields that aren't picked out by name, such as `bypass` and `consent`, pass through unchanged.
 */
export function voiceConversionArgs(trackId: string, parameters: ConversionParameters): Record<string, unknown> {
  const { speakerId, seed, transpose, indexRate, protect, rmsMix, ...others } = parameters;
  // `>>> 0` folds the seed into 32 unsigned bits, so 4294967301 becomes 5. A transposition of 30
  // becomes 24, the most that is sent either way.
  const given = {
    ...others,
    speakerId: typeof speakerId === 'number' ? wholeFromZero(speakerId) : speakerId,
    seed: seed === undefined ? undefined : wholeFromZero(seed) >>> 0,
    transpose: transpose === undefined ? undefined : Math.round(clamp(transpose, -24, 24)),
    indexRate: indexRate === undefined ? undefined : share(indexRate, 1),
    protect: protect === undefined ? undefined : share(protect, 0.5),
    rmsMix: rmsMix === undefined ? undefined : share(rmsMix, 1),
  };
  return { trackId, ...Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)) };
}

/**
 * Anything but exactly `coreml` counts as the CPU, a missing value too.
 */
const backendOf = (value: unknown) => (value === 'coreml' ? 'coreml' : 'cpu');

/** Which inference back end does the work, and why it is not the one that was asked for. */
export function readVcBackend(reply: unknown) {
  const { backend } = fieldsOf(reply);
  // Null means that the reply said nothing about back ends, which differs from one that ran on the
  // CPU; a caller can then keep what it knew before.
  if (typeof backend !== 'object' || backend === null) return null;
  const { requested, effective, fallbackReasons, loaded, ...others } = fieldsOf(backend);
  const sessions = listOf(others.sessions).map((session) => ({
    role: textOf(session.role),
    requested: textOf(session.requested),
    effective: backendOf(session.effective),
    ...(typeof session.reason === 'string' && session.reason !== '' && { reason: session.reason }),
  }));
  // A list of reasons for the whole wins over those of the sessions, even when it is empty. Only
  // without such a list are the sessions' own reasons gathered, each with its role in front.
  return {
    requested: textOf(requested),
    effective: effective === 'mixed' ? ('mixed' as const) : backendOf(effective),
    sessions,
    reasons: Array.isArray(fallbackReasons)
      ? textsOf(fallbackReasons)
      : sessions.flatMap(({ role, reason }) => (reason ? [role + tx('：') + reason] : [])),
    loaded: loaded === true,
  };
}

export type VcBackend = NonNullable<ReturnType<typeof readVcBackend>>;

/**
 * One reason is enough. Without any, a request for `coreml` that ended as `mixed` or `cpu` still
 * counts.
 */
export const fellBack = ({ requested, effective, reasons }: VcBackend): boolean =>
  reasons.length > 0 || (requested === 'coreml' && effective !== 'coreml');

const licenseOf = (license: unknown) => textOf(license) || textOf(fieldsOf(license).name);

function readVoiceModel(reply: unknown): VoiceModel {
  const { model, issues } = fieldsOf(reply);
  // A missing `hasIndex` counts as true; only an explicit false says otherwise. A speaker without
  // a numeric id gets its position in the list, and one without a name shows its id, so a third
  // entry with neither becomes id 2 named "2".
  const { name, voiceOwner, license, hasIndex, speakers, defaultSpeaker } = fieldsOf(model);
  return {
    name: textOf(name),
    owner: textOf(voiceOwner),
    license: licenseOf(license),
    hasIndex: hasIndex !== false,
    speakers: listOf(speakers).map((speaker, index) => ({
      id: numberOf(speaker.id) ?? index,
      name: textOf(speaker.name) || String(numberOf(speaker.id) ?? index),
    })),
    defaultSpeaker: numberOf(defaultSpeaker) ?? null,
    unavailable: listOf(issues).some(({ code }) => code === 'voice.model_unavailable'),
  };
}

/**
 * Replaces the entry of this track alone; the voices of other tracks stay.
 */
export const rememberVoice = (trackId: string, reply: unknown): VoiceModel => {
  const model = readVoiceModel(reply);
  useVocalEditor.setState(({ vc }) => ({ vc: { ...vc, [trackId]: model } }));
  return model;
};

/**
 * Splits at both kinds of slash and skips empty parts, so `/voices/alto/` gives `alto` and not an
 * empty name.
 */
const lastPart = (path: string) => path.split(/[/\\]/).findLast(Boolean) ?? path;
/**
 * A model may be plain text or an object. A name goes before a path and a path before an id, and
 * even a name is cut down to its last part.
 */
export const modelName = (model: unknown): string => {
  const { name, path, id } = fieldsOf(model);
  return lastPart(textOf(model) || textOf(name) || textOf(path) || textOf(id));
};

/** The conversion that a track has, as it can be asked for again. */
export function conversionOf(
  track: TrackRow | undefined,
): { parameters: ConversionParameters; modelHash: string } | null {
  const { model, modelHash, speakerId, ...others } = fieldsOf(track?.voiceConversion);
  if (!model) return null;
  // Numbers that the track lacks stay out altogether, so asking again doesn't send made-up values
  // for them.
  const numbers = (['seed', 'transpose', 'indexRate', 'protect', 'rmsMix'] as const).flatMap((name) => {
    const value = numberOf(others[name]);
    return value === undefined ? [] : [[name, value]];
  });
  // The stored consent isn't carried over, so asking for these parameters again never confirms
  // anything by itself.
  return {
    modelHash: textOf(modelHash),
    parameters: {
      modelRef: model,
      speakerId: numberOf(speakerId) ?? null,
      ...Object.fromEntries(numbers),
      bypass: others.bypass === true,
    },
  };
}

export type VoiceState = 'none' | 'pending' | 'on' | 'bypassed' | 'unavailable';

/** `waits`: the user has to agree on this computer, whatever the song says. */
export function voiceState(track: TrackRow, isUnavailable: boolean, waits = false): VoiceState {
  const conversion = conversionOf(track);
  if (!conversion) return 'none';
  // The order decides what is shown when several things hold: an unavailable model hides a missing
  // agreement, and a missing agreement hides a bypass.
  if (isUnavailable) return 'unavailable';
  if (waits || !fieldsOf(track.voiceConversion).consent) return 'pending';
  return conversion.parameters.bypass ? 'bypassed' : 'on';
}

/** What the user is asked to agree to, out of a reply that waits for it. */
export function readPendingConsent(reply: unknown, asked: unknown) {
  const { pendingUserConsent, consent } = fieldsOf(reply);
  // `confirmed` settles it, even if the reply still carries the terms.
  if (!pendingUserConsent || consent === 'confirmed') return null;
  const { statement, text, voicebankTerms, model, modelHash } = fieldsOf(pendingUserConsent);
  // The model falls back to the one asked for, because `hasModel` later compares it with the one
  // on the track.
  return {
    model: model ?? asked,
    modelHash: textOf(modelHash),
    statement: textOf(statement),
    text: textOf(text),
    voicebankTerms: textOf(voicebankTerms),
  };
}

type Pending = NonNullable<ReturnType<typeof readPendingConsent>>;
type Anchor = VoiceConsent['anchor'];

/**
 * Just under the first matching element, or else in the upper middle of the window: at 1200 by 900
 * that is x 440, y 300.
 */
function markPlace(): Anchor {
  const box = document.querySelector('.mu-blob-voice, .mu-vmark')?.getBoundingClientRect();
  return box ? { x: box.left, y: box.bottom + 4 } : { x: window.innerWidth / 2 - 160, y: window.innerHeight / 3 };
}

const TOLD = ['voice.encoder_missing', 'voice.model_unavailable', 'voice.param_ignored'];

/** Changes a track's conversion; false when the engine refused, which is shown. */
export async function setVoiceConversion(
  project: Song,
  trackId: string,
  parameters: ConversionParameters,
  anchor: Anchor | null = null,
  options: ToolOptions = {},
): Promise<boolean> {
  const reply = await runProjectTool(CONVERSION_TOOL, voiceConversionArgs(trackId, parameters), options);
  if (!reply) return false;
  rememberVoice(trackId, reply);
  tellIssues(reply, TOLD);
  // Only a change that names a model can open the request. Changing the transposition alone, or
  // removing the conversion with null, doesn't.
  const pending = parameters.modelRef ? readPendingConsent(reply, parameters.modelRef) : null;
  if (pending) await openVcConsent(project, trackId, anchor, pending);
  return true;
}

/**
 * Compares by content, since a model can be an object. The order of keys counts, so equal fields
 * in another order are taken as different.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Whether the track still has the very model that the user was asked about. */
export function hasModel(
  { mirror }: Song,
  trackId: string,
  { model, modelHash }: Pick<Pending, 'model' | 'modelHash'>,
) {
  const now = conversionOf(mirror.getRow('tracks', trackId));
  // A request without a hash leaves nothing to compare, so the model alone decides then.
  return now !== null && isSame(now.parameters.modelRef, model) && (modelHash === '' || now.modelHash === modelHash);
}

/** Asks for the user's agreement to the terms of a track's voice. */
export async function openVcConsent(
  project: Song,
  trackId: string,
  anchor: Anchor | null,
  pending?: Pending,
): Promise<void> {
  let request = pending;
  if (!request) {
    const track = project.mirror.getRow('tracks', trackId);
    const conversion = conversionOf(track);
    if (!conversion) return;
    const { modelHash, parameters } = conversion;
    const model = parameters.modelRef;
    // Nobody can agree to terms that aren't shown.
    const reply = await runProjectTool(CONVERSION_TOOL, { trackId }, { quiet: true });
    // The track may have changed during the wait. Terms fetched for one model must not be shown
    // for another, nor its voice remembered.
    if (!hasModel(project, trackId, { model, modelHash })) return;
    if (reply) rememberVoice(trackId, reply);
    const fetched = readPendingConsent(reply, model);
    // Stands in when the reply brings no statement. The row from before the wait will do, as the
    // check above found the same model.
    const stored = textOf(fieldsOf(fieldsOf(track?.voiceConversion).consent).statement);
    request = {
      model,
      modelHash,
      statement: fetched?.statement || stored,
      text: fetched?.text ?? '',
      voicebankTerms: fetched?.voicebankTerms ?? '',
    };
  }
  if (!request.model) return;
  const { name = '', owner = '', license = '' } = useVocalEditor.getState().vc[trackId] ?? {};
  useVocalEditor.setState({
    consent: {
      trackId,
      ...request,
      name: name || modelName(request.model),
      owner,
      license,
      anchor: anchor ?? markPlace(),
    },
  });
}
