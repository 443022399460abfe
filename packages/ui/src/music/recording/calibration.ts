/*
 * Plays the engine's test measurement and polls for its result, reporting through `calib` in the
 * recording store: step 2 while measuring, step 3 with a latency or an error.
 */
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText } from '../../frame/app/index.ts';
import { currentProject, startMusicAudio } from '../session/index.ts';
import { useRecording } from '../state/index.ts';

const TRIES = 12;
const PAUSE_MS = 250;
let generation = 0;

/** Measures how much later sound comes in than it goes out. */
export async function runLatencyCalibration(): Promise<void> {
  const project = currentProject();
  if (!project) return;
  const mine = ++generation;
  // A newer run, a cleared `calib` or another project makes this run stale. It then stops polling
  // and `end` writes nothing, so it can't overwrite its successor.
  const current = () => mine === generation && useRecording.getState().calib !== null && currentProject() === project;
  const end = (result: { latencyMs: number } | null, error: string | null) => {
    if (current()) useRecording.setState({ calib: { step: 3, result, error } });
  };
  useRecording.setState({ calib: { step: 2, result: null, error: null } });
  try {
    await startMusicAudio();
    await project.call('record.calibrate', {});
    // A busy computer measures for longer.
    let listening = true;
    // Polls 12 times, 3 s of pauses, and beyond that while the last answer was still pending.
    for (let tries = 0; (listening || tries < TRIES) && current(); tries++) {
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      const { result, pending = false } = await project.call('record.calibrationResult', {});
      listening = pending;
      if (result) {
        end(result, null);
        return;
      }
    }
    end(null, tx('没测到测试音：检查线有没有接好、输入有没有选对'));
  } catch (error) {
    end(null, cleanErrorText(error));
  }
}
