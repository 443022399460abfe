import type { PhoneToolBody } from '../call.ts';
import { type PhoneToolTitle, phoneToolTitles } from '../titles.ts';
import { PHONE_TOOL_NAMES } from '../types.ts';
import { actTools } from './act.ts';
import { appTools } from './apps.ts';
import { handOverTool } from './hand-over.ts';
import { observeTool, pictureTools } from './read.ts';
import { scrollTools } from './scroll.ts';

/**
 * The eleven tools in the order of `PHONE_TOOL_NAMES`, without what the runner puts around them. Made on demand, because
 * their texts follow the interface language.
 */
export function phoneToolBodies(): (PhoneToolBody & PhoneToolTitle)[] {
  const titles = phoneToolTitles();
  const topics = [appTools(), [observeTool()], actTools(), scrollTools(), pictureTools(), [handOverTool()]].flat();
  return PHONE_TOOL_NAMES.flatMap((name) =>
    topics.filter((tool) => tool.name === name).map((tool) => ({ ...tool, ...titles[name] })),
  );
}

/** The tools as models and people know them. */
export const PHONE_TOOL_DECLS = () =>
  phoneToolBodies().map(({ name, label, hint, description, parameters }) => ({
    ...{ name, label, hint, description, parameters },
  }));

export { type JudgedStep, judge, stepsOf } from './steps.ts';
export { aboutScreen, standingTexts } from './told.ts';
