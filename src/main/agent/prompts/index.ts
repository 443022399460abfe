import { desktopPrompt } from '@lumivane/ai/desktop';
import { phonePrompt } from '@lumivane/ai/phone';
import {
  assembleSystem,
  fillBare,
  isVibeSid,
  langLine,
  planInput,
  planLine,
  type SectionTexts,
  type SystemPlanInput,
} from '@lumivane/ai/plan';
import { readingIntro } from '@lumivane/ai/reading-tools';
import { ultraLine } from '@lumivane/ai/workflows';
import type { SessionConfig } from '@lumivane/core/channels';
import { desktopReady, screenLikely } from '../../desktop/index.ts';
import { configs } from '../../guard/index.ts';
import { phones } from '../../phone-control/index.ts';
import { musicLine, musicOf } from '../music/index.ts';
import { loadBare } from '../profiles/index.ts';
import { limitedSystem } from './delegated.ts';
import { readingStormSystem, readingSystem } from './reading.ts';
import { quickLine, sandboxLine } from './situation.ts';
import { vibeStormSystem, vibeSystem } from './zarize.ts';

export { canSchedule } from './abilities.ts';
export { quickRoot } from './situation.ts';

/** Which tool groups and prompt sections a conversation gets, or one of its subagents. */
export const planFor = (sid: string, sub = false, config = configs.get(sid)): SystemPlanInput =>
  planInput({
    kind: isVibeSid(sid) ? 'vibe' : 'reading',
    config,
    profile: loadBare(),
    world: { desktopReady: desktopReady(), phone: phones.remotePhone() ?? undefined },
    sub,
    music: musicOf(sid) !== null,
  });

/** One line for each feature. The plan decides which of them are sent, and in what order. */
export const sectionTexts = (plan: SystemPlanInput, root: string, sid = ''): SectionTexts => ({
  user: fillBare(plan.bare?.system ?? '', root),
  base: plan.kind === 'vibe' ? vibeSystem(plan, root) : readingSystem(plan, root),
  reading: `\n\n${readingIntro()}`,
  sandbox: sandboxLine(),
  desktop: desktopPrompt(screenLikely()),
  phone: phonePrompt(phones.remotePhone()?.name ?? ''),
  music: musicLine(sid),
  plan: planLine(),
  ultra: ultraLine(),
  quick: quickLine(root),
  lang: langLine(),
});

/** The whole system prompt of a conversation, or of one of its subagents. */
export function systemFor(sid: string, config = configs.get(sid), sub = false): string {
  const plan = planFor(sid, sub, config);
  return (config && limitedSystem(config)) ?? assembleSystem(plan, sectionTexts(plan, config?.root ?? '', sid));
}

/** What Dudor appends to Pi's own prompt, which covers its file and command tools. */
export function stormSystemFor(sid: string, config: SessionConfig): string {
  const limited = limitedSystem(config);
  if (limited) return limited;
  const plan = planFor(sid, false, config);
  const base = (plan.kind === 'vibe' ? vibeStormSystem : readingStormSystem)(plan, config.root);
  return assembleSystem(plan, { ...sectionTexts(plan, config.root, sid), base, sandbox: sandboxLine(true) });
}
