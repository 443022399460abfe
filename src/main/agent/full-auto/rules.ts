import type { AutoModelReply } from '@lumivane/ai/full-auto';
import { musicToolClass, normalizePerm } from '@lumivane/ai/guard';
import { translated, tx } from '@lumivane/core/i18n';
import { configs, permGuard } from '../../guard/index.ts';
import { cachedMusicToolSpecs, filesOfCall, isDelegated, type MusicProject, musicOf } from '../music/index.ts';

/**
 * Why the user's rules let no run go on. Full auto asks nobody, so a rule that wants to be asked stops it like one that
 * forbids. Read before each step: rules, level and song may change meanwhile.
 */
export function forbiddenIn(
  sid: string,
  { open, dir }: MusicProject,
  calls: AutoModelReply['toolCalls'],
): string | undefined {
  const { perm, root } = configs.get(sid) ?? {};
  if (musicOf(sid)?.open.path !== open.path || isDelegated(sid)) return tx('这段对话不再属于这首歌，全自动停下了');
  if (normalizePerm(perm) === 'plan') return tx('权限是「计划」时只看不改，不能全自动。换一个权限再接着来');
  const tools = cachedMusicToolSpecs()?.tools ?? [];
  const changing = tools.filter(({ name }) => musicToolClass(name) !== 'read');
  for (const { name, args } of [...changing.map(({ name }) => ({ name, args: {} })), ...calls]) {
    const tool = tools.find((each) => each.name === name);
    const call = { tool: name, input: args, files: filesOfCall(args, tool?.pathParams ?? [], dir) };
    const rule = permGuard.ruleAgainst(sid, call, root || undefined);
    if (!rule) continue;
    const label = tool ? translated(tool.label) : name;
    return tx('你的权限规则 {rule} 不许直接用「{tool}」，全自动又不能问你。改了规则再接着来', { rule, tool: label });
  }
  return undefined;
}
