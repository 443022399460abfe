import type { Platform } from '../../kit/platform/index.ts';
import { featureFailed, type Registered, registered } from './feature-failures.ts';

/**
 * When a feature's page-wide work runs: before the library opens, once the frame is ready, or some time later, when it
 * disturbs nobody.
 */
export type StartMoment = 'start' | 'ready' | 'later';

/** Gives the function that ends the work, when it must end with the page's frame. */
export type StartStep = (platform: Platform) => undefined | (() => void);

const steps: Registered<{ moment: StartMoment; step: StartStep }>[] = [];

export function registerStartStep(moment: StartMoment, step: StartStep): void {
  steps.push(registered({ moment, step }));
}

/** Runs the steps of a moment. One that fails is named to the user and keeps no other from running. */
export function runStartSteps(moment: StartMoment, platform: Platform): (() => void)[] {
  return steps
    .filter((each) => each.moment === moment)
    .flatMap(({ step, feature }) => {
      try {
        return step(platform) ?? [];
      } catch (error) {
        featureFailed(feature, error);
        return [];
      }
    });
}
