/*
 * Runs separations in the open project and writes their progress and outcome into the shared
 * store. `startSeparation` stores the job, hands it to the engine with `follow` as listener, and
 * passes the answer to `finishSeparation`, which clears the job again. The function that cancels
 * is kept beside the store in a module variable.
 */
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { currentProject, fieldsOf, numberOf, runProjectTool, textOf } from '../session/index.ts';
import { type SeparationTarget, useArrangeView, useAudioTools } from '../state/index.ts';
import { readEstimate, readSeparation, separationRequest } from './request.ts';

const fileName = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;

/** What is selected in the song, when it has sound of its own. */
export function separationTarget(): SeparationTarget | null {
  const mirror = currentProject()?.mirror;
  if (!mirror) return null;
  const { selClips, selTrack } = useArrangeView.getState();
  // The first selected id that has an audio clip wins; ids of other things are skipped.
  for (const id of selClips) {
    const clip = mirror.getRow('audioClips', id);
    if (!clip) continue;
    const track = mirror.getRow('tracks', clip.trackId)?.name ?? clip.trackId;
    const label = `${track} · ${fileName(clip.source.path)}`;
    return { kind: 'clip', trackId: clip.trackId, audioClipId: id, label };
  }
  const track = selTrack ? mirror.getRow('tracks', selTrack) : undefined;
  return track?.kind === 'audio' ? { kind: 'track', trackId: track.id, label: track.name } : null;
}

type SeparationAnswer = Awaited<ReturnType<ProjectClient['separate']>['result']>;

const CANCELLED = new Set(['cancelled', 'separate.cancelled']);

/**
 * Null while no job is under way, so that cancelling then does nothing.
 */
let cancelJob: (() => void) | null = null;
export const cancelSeparation = (): void => cancelJob?.();

/** Stores how a job has ended. */
export function finishSeparation(answer: SeparationAnswer): void {
  cancelJob = null;
  // A cancelled job arrives as an error too; its code replaces the engine's message with a
  // translated word.
  const { code, message } = answer.ok ? { code: '', message: '' } : answer.error;
  useAudioTools.setState({
    sepJob: null,
    sepResult: answer.ok
      ? readSeparation(answer.result)
      : { ok: false, code, message: CANCELLED.has(code) ? tx('已取消') : message },
  });
}

function follow(event: Record<string, unknown>): void {
  useAudioTools.setState(({ sepJob }) => {
    // An event of another job, or one that comes after the end, changes nothing.
    if (!sepJob || event.jobId !== sepJob.jobId) return {};
    const { phase, fraction, etaS, eta, state } = event;
    const stage = Array.isArray(event.stage) ? event.stage.map(numberOf) : [];
    const [index, count] = stage;
    // What an event leaves out keeps its former value. `??` lets a fraction of 0 through, and `[1,
    // 3]` is taken as a stage while `[1]` and `[1, 0]` are not.
    return {
      sepJob: {
        ...sepJob,
        phase: textOf(phase) || sepJob.phase,
        fraction: numberOf(fraction) ?? sepJob.fraction,
        stage: index != null && count ? [index, count] : sepJob.stage,
        eta: numberOf(etaS) ?? numberOf(eta) ?? sepJob.eta,
        state: textOf(state) || sepJob.state,
      },
    };
  });
}

/** Takes the chosen sound apart. One job runs at a time. */
export async function startSeparation(): Promise<void> {
  const { sepForm, sepInput, sepJob } = useAudioTools.getState();
  const request = sepInput && !sepJob ? separationRequest(sepForm, sepInput) : null;
  const project = currentProject();
  if (!request || !project) return;
  const jobId = crypto.randomUUID();
  // Has to come before `separate`: the stored job turns a second start away, and `follow` ignores
  // events whose id is not stored yet.
  useAudioTools.setState({
    sepJob: { jobId, phase: '', fraction: 0, stage: [0, 1], eta: null, state: 'running' },
    sepResult: null,
  });
  const job = project.separate({ ...request, jobId }, { actor: 'human', onEvent: follow });
  cancelJob = job.cancel;
  finishSeparation(await job.result);
}

/** How much a job would need, without doing it. */
export async function estimateSeparation(): Promise<void> {
  const { sepForm, sepInput } = useAudioTools.getState();
  const request = sepInput && separationRequest(sepForm, sepInput, { dryRun: true });
  if (!request) return;
  const reply = fieldsOf(await runProjectTool('tessik_separate_audio', request));
  // Without a reply the former estimate stays.
  if (reply) useAudioTools.setState({ sepEstimate: readEstimate(reply) });
}
