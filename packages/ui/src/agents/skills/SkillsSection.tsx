/*
 * Lists the skills in the settings, each with a switch and, where its text is still unconfirmed,
 * that text and a button. The list is read for the open chat's project and again when that project
 * changes. A switch moves at once and goes back if the agent refuses, whereas a confirmation shows
 * only after the agent has accepted it.
 */
import type { SkillInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Fragment, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { useChatStore, VIBE } from '../chat/index.ts';
import { attempt } from '../composer/index.ts';
import { CardDetail } from '../thread/index.ts';
import { forgetSkillItems, sourceLabel } from './slash-items.ts';
import './skills.css';

const MAX_NOTE_LENGTH = 140;

/**
 * Relies on a platform with an agent. The section is registered with that condition, so it isn't
 * shown without one.
 */
const agent = () => useAppStore.getState().platform!.agent!;

function noteOf({ source, description }: SkillInfo): string {
  // 140 characters stay whole; 141 become the first 140 and an ellipsis.
  const words = description.length > MAX_NOTE_LENGTH ? `${description.slice(0, MAX_NOTE_LENGTH)}…` : description;
  // Leaves out an empty part, so that no separator dangles.
  return [sourceLabel(source), words].filter(Boolean).join(' · ');
}

interface UnreadSkillProps {
  text: string;
  digest: string;
  onConfirm: (digest: string) => void;
}

/** What a library's skill says, for the user to confirm. */
const UnreadSkill = ({ text, digest, onConfirm }: UnreadSkillProps) => (
  <details className="unread-skill">
    <summary>{tx('书库里的说明，你还没有确认过：Bot 读了它，去新网站之前会先问你')}</summary>
    <CardDetail tool="" detail={text} />
    <button type="button" className="btn s" onClick={() => onConfirm(digest)}>
      {tx('看过了，可以照做')}
    </button>
  </details>
);

/** The skills of this computer, the library and the open chat's project, each with its switch. */
export function SkillsSection() {
  const project = useChatStore(({ sessions, active }) => sessions[active[VIBE] ?? '']?.project);
  // Undefined until the first reading succeeds, which keeps the 'no skills' row from appearing too
  // early.
  const [skills, setSkills] = useState<SkillInfo[]>();
  // `void` matters: React would take a returned promise for a cleanup function.
  useEffect(() => void attempt(async () => setSkills(await agent().skills(project, true))), [project]);

  async function enable(name: string, enabled: boolean): Promise<void> {
    // Works on the latest list, so two switches changed in quick succession don't undo each other.
    const show = (on: boolean) =>
      setSkills((all) => all?.map((each) => (each.name === name ? { ...each, enabled: on } : each)));
    show(enabled);
    if (!(await attempt(() => agent().enableSkill(name, enabled)))) show(!enabled);
    // The slash menu may hold the list from before the change, so it has to read again.
    forgetSkillItems();
  }

  async function confirm(name: string, digest: string): Promise<void> {
    // The digest stands for the text the user has read, while the name only finds the row to
    // update.
    if (await attempt(() => agent().confirmSkill(digest)))
      setSkills((all) => all?.map((each) => (each.name === name ? { ...each, unread: undefined } : each)));
  }

  return (
    <Section
      title={tx('技能')}
      note={tx(
        '技能是带 SKILL.md 的文件夹，放在书库的 skills、项目的 .lumivane/skills，或者 Claude Code、Codex 放技能的地方。在对话里输入 /名字 来调用。',
      )}
    >
      {skills?.map((skill) => (
        <Fragment key={skill.name}>
          <SwitchRow
            label={skill.name}
            note={noteOf(skill)}
            checked={skill.enabled}
            onChange={(on) => enable(skill.name, on)}
          />
          {skill.unread && <UnreadSkill {...skill.unread} onConfirm={(digest) => confirm(skill.name, digest)} />}
        </Fragment>
      ))}
      {skills?.length === 0 && <Row label={tx('还没有技能')} />}
    </Section>
  );
}
