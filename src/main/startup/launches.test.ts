import { expect, it } from 'vitest';
import { secondLaunch } from './launches.ts';

it.each([
  { args: ['lumivane'], windows: 'hidden', does: ['bring back'] },
  { args: ['lumivane'], windows: 'open', does: ['focus'] },
  { args: ['lumivane'], windows: 'minimised', does: ['restore', 'focus'] },
  { args: ['lumivane', 'note.md'], windows: 'hidden', does: [] },
])('a second launch with $args while the window is $windows: $does', async ({ args, windows, does }) => {
  const done: string[] = [];
  const step = (name: string) => async () => void done.push(name);
  await secondLaunch(
    { args, folder: '/', data: null },
    {
      openFiles: (given) => given.includes('note.md'),
      realWindows: () => [
        {
          isVisible: () => windows !== 'hidden',
          isMinimised: () => windows === 'minimised',
          restore: step('restore'),
          focus: step('focus'),
        },
      ],
      bringBack: step('bring back'),
    },
  );
  expect(done).toEqual(does);
});
