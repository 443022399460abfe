export { enabledSkills, type Skill, type SkillIo, type SkillPlaces, skillCatalog } from './catalog.ts';
export {
  expandSkillCommand,
  findSkill,
  runSkill,
  SKILL_DECL,
  type SkillCall,
  skillBlock,
  spellCall,
  withoutSkill,
} from './use.ts';
