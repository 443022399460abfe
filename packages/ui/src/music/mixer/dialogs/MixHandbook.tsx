/*
 * Shows one chapter of the engine's mixing handbook, chosen by topic. Each change of topic or
 * project starts an effect that fetches the chapter in Chinese and English together, pairs the
 * sections by position and lets translated pick the wording. The text state has three stages: null
 * while loading, an empty string after a failure, and otherwise the joined sections.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { DialogSelectField, MusicDialog } from '../../dialogs/index.ts';
import { reportMusicError } from '../../session/index.ts';
import { closeMixDialog } from '../../state/index.ts';

/**
 * Labels are functions so that tx runs on each render instead of once at import. The tuple order
 * is the order of the options.
 */
const TOPICS = [
  ['flow', () => tx('流程')],
  ['balance', () => tx('平衡')],
  ['eq', () => tx('均衡')],
  ['dynamics', () => tx('动态')],
  ['space', () => tx('空间')],
  ['vocal', () => tx('人声')],
  ['master', () => tx('母带')],
] as const;

type Topic = (typeof TOPICS)[number][0];

/**
 * Accepts a section as a plain string or as a record with a text field; a section without that
 * field becomes an empty string.
 */
const textOf = (section: unknown) => {
  if (typeof section === 'string') return section;
  const { text = '' } = (section ?? {}) as { text?: unknown };
  return String(text);
};

async function readChapter(project: ProjectClient, topic: Topic, lang: 'zh' | 'en'): Promise<string[]> {
  const { sections } = (await project.mixHandbook(topic, lang, 'human')) as { sections?: unknown };
  // Anything but an array counts as a chapter without sections.
  return (Array.isArray(sections) ? sections : []).map(textOf);
}

/** What the engine's handbook says about mixing. */
export function MixHandbook({ project }: { project: ProjectClient }) {
  const [topic, setTopic] = useState<Topic>('flow');
  const [text, setText] = useState<string | null>(null);
  useEffect(() => {
    // Belongs to this run of the effect. Cleanup clears it, so a slow reply for an earlier topic
    // can't overwrite the newer one.
    let current = true;
    setText(null);
    Promise.all([readChapter(project, topic, 'zh'), readChapter(project, topic, 'en')]).then(
      ([chinese, english]) => {
        // The Chinese list sets the number of sections. Where the English one is shorter, the
        // Chinese text stands in for both.
        const texts = chinese.map((zh, at) => translated({ zh, en: english[at] ?? zh }));
        if (current) setText(texts.join('\n\n'));
      },
      (error) => {
        if (!current) return;
        // Leaving null ends the spinner and the busy state even though there is nothing to show.
        setText('');
        reportMusicError(error);
      },
    );
    return () => {
      current = false;
    };
  }, [project, topic]);
  return (
    <MusicDialog name="handbook" title={tx('混音手册')} className="mu-w13-handbook" onClose={closeMixDialog}>
      <DialogSelectField
        f="topic"
        label={tx('章节')}
        value={topic}
        options={TOPICS.map(([value, label]) => [value, label()] as const)}
        onChange={setTopic}
      />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled with the keys */}
      <div className="mu-mx-handbook" data-handbook={topic} tabIndex={0} aria-busy={text === null}>
        {text ?? <LoaderCircle size={18} className="spin" aria-hidden />}
      </div>
    </MusicDialog>
  );
}
