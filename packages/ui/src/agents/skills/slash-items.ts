/*
 * Turns the agent's skills into entries of the slash menu. The latest list is kept for 30 seconds
 * in a single slot, so asking for another project replaces it, and forgetSkillItems empties it
 * after a skill is switched.
 */
import { tx } from '@lumivane/core/i18n';
import { useAppStore } from '../../frame/app/index.ts';
import { isVibeKey } from '../chat/index.ts';
import type { SlashItem } from '../chat-places/index.ts';

const CACHE_MS = 30_000;

let cached: { project?: string; at: number; items: SlashItem[] } | undefined;

export function forgetSkillItems(): void {
  cached = undefined;
}

export function sourceLabel(source: string): string {
  const labels = new Map([
    ['project', tx('项目')],
    ['library', tx('书库')],
    ['user', tx('个人')],
    ['codex', 'Codex'],
    ['claude-app', 'Claude'],
    ['claude-plugin', tx('Claude 插件')],
  ]);
  // An unknown source shows under its own identifier.
  return labels.get(source) ?? source;
}

/** The enabled skills as entries of the slash menu. */
export async function skillItems(key: string, project?: string): Promise<SlashItem[]> {
  if (!isVibeKey(key)) return [];
  // The project has to match as well, since project skills differ. An empty list counts as a
  // result too and is reused.
  if (cached && cached.project === project && Date.now() - cached.at < CACHE_MS) return cached.items;
  const skills = (await useAppStore.getState().platform?.agent?.skills(project)) ?? [];
  const items = skills.map(
    ({ name, description, source }): SlashItem => ({
      name,
      desc: description,
      kind: 'skill',
      src: sourceLabel(source),
    }),
  );
  cached = { project, at: Date.now(), items };
  return items;
}
