/*
 * Marks a track that uses a voice model with an icon, opens the settings of that voice from it,
 * and asks for agreement to the terms of a model. What the mark shows is worked out on each render
 * from the track row, the engine's latest word on its voices and the info kept per track in the
 * vocal editor store. The settings send changes through `setVoiceConversion`. The consent popover
 * stands apart: it appears whenever the store holds a request, and clears or replaces that request
 * when it is done.
 */
import { tx } from '@lumivane/core/i18n';
import type { TrackRow } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { CircleSlash, Ear, Hourglass, type LucideIcon, TriangleAlert, Voicemail } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { MenuLayer } from '../../kit/controls/index.ts';
import { canRunMusicTools, runProjectTool, useMissingCapability } from '../session/index.ts';
import { useVocalEditor } from '../state/index.ts';
import { ConversionFields } from './ConversionFields.tsx';
import {
  CONVERSION_TOOL,
  conversionOf,
  hasModel,
  modelName,
  openVcConsent,
  readPendingConsent,
  rememberVoice,
  setVoiceConversion,
  type VoiceState,
  voiceConversionArgs,
  voiceState,
} from './conversion.ts';
import { pickVoiceModel } from './converting.ts';
import type { ToolIssue } from './issues.ts';

/**
 * `none` needs no entry because the mark returns before it looks here.
 */
const STATES: Record<Exclude<VoiceState, 'none'>, { icon: LucideIcon; text: () => string }> = {
  pending: { icon: Hourglass, text: () => tx('音色转换待确认') },
  on: { icon: Voicemail, text: () => tx('音色转换') },
  bypassed: { icon: CircleSlash, text: () => tx('音色转换已旁通') },
  unavailable: { icon: TriangleAlert, text: () => tx('音色模型打不开') },
};

/**
 * `at` is where the layer opens, and `w` is the width of the content in pixels.
 */
interface VoicePopoverProps {
  at: { x: number; y: number };
  w: number;
  label: string;
  className?: string;
  onClose: () => void;
  children: ReactNode;
}

/** Why a track keeps its own voice; undefined where the engine doesn't tell, and null while it has the one that it is given. */
function useOwnVoice(project: ProjectClient, trackId: string): ToolIssue | null | undefined {
  // Starts as undefined and stays so while the engine's messages carry no `voices`; callers then
  // rely on other knowledge.
  const [issue, setIssue] = useState<ToolIssue | null>();
  useEffect(
    () =>
      project.onPrepare(({ voices }) => {
        // A message without `voices` leaves the last state alone. In one that has them, a track
        // that isn't listed, or is listed without an issue, counts as having its voice and gives
        // null.
        if (voices) setIssue(voices.find(({ track }) => track === trackId)?.issue ?? null);
      }),
    [project, trackId],
  );
  return issue;
}

/**
 * Kept apart from the other issues: the voice isn't broken, it waits for the user, so the mark
 * shows as pending and not as unavailable.
 */
const WAITS = 'voice.consent';
/**
 * After this one the settings offer to try the same model again; other issues, except a missing
 * consent, lead to importing a model.
 */
const FAILED = 'voice.failed';

/** The frame of what belongs to a track's voice. */
export const VoicePopover = ({ at, w, label, className = '', onClose, children }: VoicePopoverProps) => (
  <MenuLayer {...at} role="dialog" label={label} className={`mu-pop mu-vpop ${className}`} onClose={onClose}>
    <div style={{ width: w }}>{children}</div>
  </MenuLayer>
);

function VoiceSettings({
  project,
  track,
  issue,
  at,
}: {
  project: ProjectClient;
  track: TrackRow;
  issue: ToolIssue | null | undefined;
  at: { x: number; y: number };
}) {
  const info = useVocalEditor((editor) => editor.vc[track.id]);
  const missing = useMissingCapability('voiceConversion');
  const conversion = conversionOf(track);
  // Keys the effect below, so that the engine is asked again when the model changes but not for
  // each parameter that is moved.
  const modelHash = conversion?.modelHash;
  useEffect(() => {
    // Set to false when the popover closes or the model changes. A late reply about the former
    // model is then dropped instead of overwriting what is known of the new one.
    let isShown = true;
    // The voice may have come with the song, by undo or from another window.
    if (modelHash !== undefined && missing === null)
      void runProjectTool(CONVERSION_TOOL, { trackId: track.id }, { quiet: true }).then(
        (reply) => isShown && reply && rememberVoice(track.id, reply),
      );
    return () => {
      isShown = false;
    };
  }, [track.id, modelHash, missing]);
  // The voice can be removed while its settings are open, by the button below for one, so this
  // case does occur. It stays after the hooks to keep their order.
  if (!conversion) return null;
  const { parameters } = conversion;
  const disabled = !canRunMusicTools();
  // Takes only the fields that change, such as `{ bypass: true }`.
  const change = (next: Parameters<typeof setVoiceConversion>[2]) => setVoiceConversion(project, track.id, next, at);
  // The second argument is false on purpose of the question asked: whether consent is pending
  // matters here, even when the model can't be used.
  const isAgreed = voiceState(track, false, issue?.code === WAITS) !== 'pending';
  // A pick that brings neither a model nor an error changes nothing. An error about an encoder
  // gets no toast from here.
  const importModel = async () => {
    const picked = await pickVoiceModel();
    if (picked?.model) await change({ modelRef: picked.model.id });
    else if (picked?.error && !picked.isEncoder) useAppStore.getState().showToast(picked.error);
  };
  const action = (label: string, run: () => unknown) => (
    <button type="button" className="btn s sm" disabled={disabled} onClick={() => void run()}>
      {label}
    </button>
  );
  // An empty name counts as none and gives way to one made from the model reference.
  const name = <h4>{info?.name || modelName(parameters.modelRef)}</h4>;
  // Without the capability no control could take effect, so only the name and the reason are
  // shown.
  if (missing !== null)
    return (
      <>
        {name}
        <p className="mu-dl-note">{missing}</p>
      </>
    );
  // Trying again sends the model reference that is already set. A new seed is a whole number from
  // 0 to 4294967295, since `Math.random()` stays below 1. Removing the voice is a change as well,
  // with null as the model.
  return (
    <>
      {name}
      {issue && (
        <div className="mu-dl-warn" role="status">
          <p>{issue.message}</p>
          {issue.fixHint && <p>{issue.fixHint}</p>}
        </div>
      )}
      {issue && issue.code !== WAITS && (
        <div className="mu-vc-actions">
          {issue.code === FAILED
            ? action(tx('重试'), () => change({ modelRef: parameters.modelRef }))
            : action(tx('导入模型…'), importModel)}
        </div>
      )}
      <ConversionFields parameters={parameters} info={info} disabled={disabled} onChange={change} />
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={parameters.bypass === true}
          disabled={disabled}
          onChange={({ target }) => void change({ bypass: target.checked })}
        />
        {tx('旁通')}
      </label>
      <div className="mu-vc-actions">
        {action(tx('重抽噪声'), () => change({ seed: Math.floor(Math.random() * 2 ** 32) }))}
        {isAgreed
          ? action(tx('撤回确认'), () => change({ consent: false }))
          : action(tx('确认…'), () => openVcConsent(project, track.id, at))}
        {action(tx('去掉换声'), () => change({ modelRef: null }))}
      </div>
    </>
  );
}

interface VoiceMarkProps {
  project: ProjectClient;
  track: TrackRow;
  /** Within lists: only a picture. */
  inline?: boolean;
}

/** Tells that a track sounds with the voice of a model. */
export function VoiceMark({ project, track, inline = false }: VoiceMarkProps) {
  // What the tool last said about the model; it counts only while the engine itself hasn't
  // reported on the voices.
  const isUnavailable = useVocalEditor((editor) => editor.vc[track.id]?.unavailable === true);
  const missing = useMissingCapability('voiceConversion');
  const [at, setAt] = useState<{ x: number; y: number } | null>(null);
  const issue = useOwnVoice(project, track.id);
  const waits = issue?.code === WAITS;
  // A report from the engine outweighs the stored flag. Null clears it even if the store still
  // says unavailable, a pending consent isn't a loss, and any other issue is one.
  const isGone = issue === undefined ? isUnavailable : issue !== null && !waits;
  // A missing capability shows as unavailable too, whatever the model is like.
  const state = voiceState(track, isGone || missing !== null, waits);
  if (state === 'none') return null;
  const { icon: Icon, text } = STATES[state];
  // While consent is pending the track isn't marked as synthetic; the ear is for vocal tracks in
  // the other states.
  const isSynthetic = track.kind === 'vocal' && state !== 'pending';
  const unheard = tx('合成人声，未经人耳验证');
  // The reason for a missing capability replaces the text of the state, as it says more than that
  // the model can't be opened.
  const title = [missing ?? text(), ...(isSynthetic ? [unheard] : [])].join(' · ');
  const icons = (
    <>
      <Icon className="mu-vmark-i" size={13} aria-hidden />
      {isSynthetic && <Ear className="mu-vmark-ear" size={13} aria-label={unheard} />}
    </>
  );
  if (inline)
    return (
      <span className="mu-vmark inline" role="img" data-vc={state} title={title} aria-label={title}>
        {icons}
      </span>
    );
  // The press is stopped here so that it doesn't also reach pointer handlers of the elements
  // around the mark.
  return (
    <>
      <button
        type="button"
        className="mu-vmark"
        data-vc={state}
        title={title}
        aria-label={title}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={({ currentTarget }) => {
          // Measured on each click, so the popover opens 4 pixels below the button wherever that
          // has moved to.
          const { left, bottom } = currentTarget.getBoundingClientRect();
          setAt({ x: left, y: bottom + 4 });
        }}
      >
        {icons}
      </button>
      {at && (
        <VoicePopover at={at} w={300} label={tx('音色转换')} onClose={() => setAt(null)}>
          <VoiceSettings project={project} track={track} issue={issue} at={at} />
        </VoicePopover>
      )}
    </>
  );
}

/** Shows the terms of a voice, and takes the user's agreement to just these. */
export function ConsentPopover({ project }: { project: ProjectClient }) {
  const request = useVocalEditor((editor) => editor.consent);
  // Holds the request that was agreed to, not a plain true. A request with other terms is another
  // object, so the box is empty again without any reset.
  const [agreed, setAgreed] = useState<unknown>(null);
  // Tied to its request in the same way, which keeps an old refusal from showing under new terms.
  const [error, setError] = useState<{ of: unknown; text: string } | null>(null);
  if (!request) return null;
  const { trackId, name, owner, license, statement, text, voicebankTerms, anchor } = request;
  const close = () => useVocalEditor.setState({ consent: null });
  const fail = (why: string) => setError({ of: request, text: why });
  const confirm = async () => {
    // The model may have been changed while the popover was open. Consent sent now would go to a
    // voice whose terms weren't the ones shown.
    if (!hasModel(project, trackId, request)) {
      fail(tx('这条轨上的模型变了，请重新开始'));
      return;
    }
    // Filled by `onError` during the call, so that the refusal can be shown in the popover. If it
    // stays empty, a general text is used.
    let refusal = '';
    const reply = await runProjectTool(CONVERSION_TOOL, voiceConversionArgs(trackId, { consent: true }), {
      quiet: true,
      onError: (message) => {
        refusal = message;
      },
    });
    if (!reply) {
      fail(refusal || tx('没能确认'));
      return;
    }
    rememberVoice(trackId, reply);
    // Another file may lie at the model's place by now.
    const next = readPendingConsent(reply, request.model);
    // Spreading makes a new request object, which differs from `agreed`: the popover stays open
    // with the new terms, and the user has to tick the box again.
    if (next) useVocalEditor.setState({ consent: { ...request, ...next } });
    else close();
  };
  return (
    <VoicePopover at={anchor} w={320} label={tx('音色转换待确认')} className="mu-vc-consent" onClose={close}>
      <h4>{tx('「{name}」的声音有自己的条件', { name })}</h4>
      {(owner || license) && <p className="mu-dl-note">{[owner, license].filter(Boolean).join(' · ')}</p>}
      {[statement, text, voicebankTerms].filter(Boolean).map((one) => (
        <p key={one}>{one}</p>
      ))}
      <label className="mu-dl-check">
        <input
          type="checkbox"
          checked={agreed === request}
          onChange={({ target }) => setAgreed(target.checked ? request : null)}
        />
        {tx('我有权使用这个声音')}
      </label>
      {error?.of === request && (
        <p className="mu-dl-warn" role="alert">
          {error.text}
        </p>
      )}
      <div className="mu-vc-actions">
        <button type="button" className="btn p sm" disabled={agreed !== request} onClick={() => void confirm()}>
          {tx('确认…')}
        </button>
      </div>
    </VoicePopover>
  );
}
