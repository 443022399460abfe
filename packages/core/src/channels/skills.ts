import type { Rights } from './rights.ts';

export interface SkillInfo {
  name: string;
  description: string;
  /** `project`, `library`, `user`, or the outside agent that it was installed for. */
  source: string;
  enabled: boolean;
}

export interface SkillRequests {
  /** The skills of this computer, the library and the project; the enabled ones unless `all` is set. */
  'agent:skills': (root?: string | null, all?: boolean) => SkillInfo[];
  'agent:enableSkill': (name: string, enabled: boolean) => void;
}

export const rights: Rights<SkillRequests> = {
  'agent:skills': 'view',
  'agent:enableSkill': 'approve',
};
