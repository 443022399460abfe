/*
 * Registers three features, two of which throw, and checks that the third still shows its view
 * while the failures land in `useFailures` under a display name or, without one, the folder name.
 */
import { expect, it, vi } from 'vitest';
import { useAppStore } from './app-store.ts';
import { nameFeaturesWith, registerFeature, useFailures } from './feature-failures.ts';
import { registerStartStep, runStartSteps } from './start-steps.ts';
import { registerView, viewsFor } from './views.ts';

it('names a feature that fails, at whatever moment, once, and goes on with the others', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  nameFeaturesWith(async () => ({ map: () => 'Map' }));
  const fail = (reason: string) => () => {
    throw new Error(reason);
  };
  const view = (id: string, when: () => boolean) => ({ id, label: () => id, component: () => null, when });
  registerFeature('map', () => {
    registerView('bar', view('map', fail('no condition')));
    registerStartStep('ready', fail('no step'));
  });
  registerFeature('pdf', fail('no entry'));
  registerFeature('ink', () =>
    registerView(
      'bar',
      view('ink', () => true),
    ),
  );

  const shown = () => viewsFor('bar', useAppStore.getState()).map(({ id }) => id);
  // The condition of `map` throws in both calls, but only its first failure is reported. The start
  // step below fails for the same feature, so the reason stays `no condition`.
  expect([shown(), shown()]).toEqual([['ink'], ['ink']]);
  runStartSteps('ready', {} as never);
  await vi.waitFor(() =>
    expect(useFailures.getState()).toEqual(
      new Map([
        ['pdf', 'no entry'],
        ['Map', 'no condition'],
      ]),
    ),
  );
});
