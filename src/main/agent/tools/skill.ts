import { runSkill, SKILL_DECL, type SkillCall } from '@lumivane/ai/skills';
import { loadSkillDefs, skillIo } from '../skills/index.ts';
import { defineTool, type MainTool } from './tool.ts';

/** The `skill` tool of a turn; none when there is no skill to load. */
export async function skillToolFor(root: string): Promise<MainTool[]> {
  const skills = await loadSkillDefs(root);
  if (skills.length === 0) return [];
  return [
    defineTool<SkillCall>({
      ...SKILL_DECL(skills),
      run: async (call) => ({ text: await runSkill(skillIo, skills, call) }),
    }),
  ];
}
