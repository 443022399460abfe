import { tx } from '@lumivane/core/i18n';
import { TessikError } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject, reportMusicError } from '../session/index.ts';
import { clamp, currentRoll, giveKeyboard, useRecording } from '../state/index.ts';

/** Notes written step by step begin at the playhead, or after the selected notes. */
export function setStepInput(on: boolean): void {
  const playhead = Math.max(0, Math.round(currentProject()?.playhead.read().tick ?? 0));
  useRecording.setState({ step: { on, tick: currentRoll()?.selectionEnd() ?? playhead } });
  if (!on) return;
  giveKeyboard('roll');
  // The keys that follow are notes, not presses of the button that switched this on.
  setTimeout(() => {
    const focused = document.activeElement;
    if (focused instanceof HTMLElement && focused.closest('.mu-roll-bar, .menu')) focused.blur();
  });
}

interface StepReply {
  ok?: boolean;
  error?: string;
  nextTick?: number;
  result?: { nextTick?: number };
}

let writing: Promise<void> = Promise.resolve();

async function write(pitches: readonly number[], tie: boolean): Promise<void> {
  const project = currentProject();
  const roll = currentRoll();
  const toast = useAppStore.getState().showToast;
  if (!project || !roll) {
    toast(tx('先在钢琴卷帘里打开一条轨'));
    return;
  }
  const { step, settings } = useRecording.getState();
  const stepTicks = Math.round(roll.stepTicks(step.tick));
  const args = {
    trackId: roll.trackId,
    atTick: step.tick,
    stepTicks,
    velocity: clamp(Math.round(settings.velocity * 127), 1, 127),
    ...(pitches.length > 0 && { pitches: [...pitches] }),
    ...(tie && { tie }),
  };
  try {
    const reply: StepReply = await project.call('midi.step', { args, actor: 'human' });
    if (currentProject() !== project) return;
    if (reply.ok === false) toast(reply.error ?? '');
    else {
      const tick = reply.nextTick ?? reply.result?.nextTick ?? step.tick + stepTicks;
      useRecording.setState({ step: { on: true, tick } });
    }
  } catch (error) {
    reportMusicError(error instanceof TessikError ? (error.issues[0]?.message ?? error.message) : error);
  }
}

/** Writes one step, a rest without pitches. Steps follow one another, however fast they are played. */
export function sendStep(pitches: readonly number[], tie = false): Promise<void> {
  writing = writing.then(() => write(pitches, tie));
  return writing;
}
