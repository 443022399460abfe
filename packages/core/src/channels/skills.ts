import type { Rights } from './rights.ts';

export interface SkillInfo {
  name: string;
  description: string;
  /** `project`, `library`, `user`, or the outside agent that it was installed for. */
  source: string;
  enabled: boolean;
  /** The words of a library's skill that the user has not confirmed on this computer. */
  unread?: { text: string; digest: string };
}

export interface SkillRequests {
  /** The skills of this computer, the library and the project; the enabled ones unless `all` is set. */
  'agent:skills': (root?: string | null, all?: boolean) => SkillInfo[];
  'agent:enableSkill': (name: string, enabled: boolean) => void;
  /** The user has read these words. */
  'agent:confirmSkill': (digest: string) => void;
}

export const rights: Rights<SkillRequests> = {
  'agent:skills': 'view',
  'agent:enableSkill': 'approve',
  'agent:confirmSkill': 'approve',
};
