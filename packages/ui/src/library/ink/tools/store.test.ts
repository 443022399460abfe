/*
 * Checks how stored ink settings are read, how pencil actions move between tools, and when a
 * finger may write. The store is shared by the whole module and not reset, so each pencil case
 * begins by choosing its own tool.
 */
import { expect, it } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { PEN_COLORS } from './palette.ts';
import {
  chooseTool,
  letFingerWrite,
  loadInkSettings,
  pencilAction,
  penUsed,
  setInkActive,
  useInkStore,
} from './store.ts';

// In turn: unusable values give defaults, and text is not kept as the starting tool; a row without
// `colorsV` gets the palette in front; a row of version 2 keeps its order, losing the number and
// the repeated red.
it.each([
  [
    { tool: 'text', penSize: -1, finger: 'yes' },
    { tool: 'pen', penSize: 0.004, finger: false },
  ],
  [
    { penColor: '#1F5FD6', penColors: ['#123456', '#d92d20'] },
    { penColor: 'c:blue', penColors: [...PEN_COLORS, '#123456'] },
  ],
  [{ colorsV: 2, penColors: ['#d92d20', 'c:red', 7, '#123456'] }, { penColors: ['c:red', '#123456'] }],
])('reads the stored settings %j', (stored, read) => expect(loadInkSettings(stored)).toMatchObject(read));

// A repeated hold must not overwrite the tool to return to, and a tool chosen during the hold
// survives the release. Going back to text gives the pen.
it.each([
  [['marker', 'hold-eraser', 'hold-eraser', 'release-eraser'], 'marker'],
  [['marker', 'hold-eraser', 'lasso', 'release-eraser'], 'lasso'],
  [['marker', 'eraser', 'previous'], 'marker'],
  [['text', 'eraser', 'previous'], 'pen'],
] as const)('follows the pencil through %j', (steps, tool) => {
  for (const step of steps) {
    if (step === 'hold-eraser' || step === 'release-eraser' || step === 'previous') pencilAction(step);
    else chooseTool(step);
  }
  expect(useInkStore.getState()).toMatchObject({ tool, active: true });
});

it('lets a finger write on a phone until a pen does, or as the user has chosen', () => {
  const finger = () => useInkStore.getState().finger;
  setInkActive(true);
  expect(finger()).toBe(false);
  // From here the shell counts as a phone's, where an unsettled choice lets fingers write.
  useAppStore.setState({ platform: { shell: 'mobile' } as Platform });
  chooseTool('marker');
  expect(finger()).toBe(true);
  penUsed();
  chooseTool('pen');
  expect(finger()).toBe(false);
  letFingerWrite(true);
  // The choice is settled by now, so another pen stroke leaves it alone.
  penUsed();
  expect(finger()).toBe(true);
});
