/*
 * Builds the tools through which a bot reads skills and the application's guide, and looks up the
 * text of a single skill. The skill tool's declaration and its later calls share the list loaded
 * when the tools were built, while skillText loads anew each time.
 */
import type { VaultRef } from '@lumivane/ai/bots/ports';
import { type BotTool, botTool } from '@lumivane/ai/bots/tools';
import { findSkill, runSkill, SKILL_DECL, type SkillCall } from '@lumivane/ai/skills';
import { parameters, text } from '@lumivane/ai/tool-schema';
import { sitesIn } from '@lumivane/ai/web';
import { mt, tx } from '@lumivane/core/i18n';
import { loadSkills } from '../../agent/index.ts';
import { guideSection, readGuide } from '../../user-guide/index.ts';

const own = { family: 'own', effect: 'internal' } as const;

/** The user's skills and those of the library, and the application's guide. No project brings its own. */
export async function knowledgeTools({ root }: VaultRef): Promise<BotTool[]> {
  const { isUnread, loadSkillDefs, skillIo } = await loadSkills();
  const skills = await loadSkillDefs(undefined, root);
  // What stands in the list is read by every run, without a call.
  const listed = skills.map((skill) =>
    isUnread(skill) && sitesIn(skill.description).length > 0 ? { ...skill, description: '' } : skill,
  );
  // Works from skills, not from listed, so runSkill still gets a description that was blanked for
  // the list.
  const load = async (call: SkillCall) => {
    const skill = findSkill(skills, call.name);
    // Only a library skill counts as outside text, and only if it is unread or one of its files is
    // asked for. One that isn't unread gives source null when called without file, and its name as
    // ref when called with one. An unknown name gives null here too.
    const isOutside = skill?.source === 'library' && (call.file !== undefined || isUnread(skill));
    return {
      text: await runSkill(skillIo, skills, call),
      details: { source: isOutside ? { kind: 'skill', ref: skill.name } : null },
    };
  };
  // Without skills the guide is the only tool.
  return [
    ...(skills.length > 0 ? [botTool<SkillCall>(SKILL_DECL(listed), own, load)] : []),
    botTool<{ section?: string }>(
      {
        name: 'read_app_guide',
        label: tx('查看使用说明'),
        description: mt(
          '读 Lumivane（你所在的这个应用）的使用说明。不带 section 时返回全文；没有相符的标题时返回所有标题。',
          'Read the user guide of Lumivane, the application you run in. Without section you get all of it; when no heading matches, the list of headings.',
        ),
        parameters: parameters({}, { section: text(mt('标题里的词', 'Words from a heading')) }),
      },
      own,
      async ({ section }) => guideSection(await readGuide(), section),
    ),
  ];
}

/** What a skill says now, for the owner to compare a proposal with. */
export async function skillText({ root }: VaultRef, name: string): Promise<{ source: string; body: string } | null> {
  const { loadSkillDefs } = await loadSkills();
  const found = (await loadSkillDefs(undefined, root)).find((skill) => skill.name === name);
  return found ? { source: found.source, body: found.instructions } : null;
}
