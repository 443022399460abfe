/*
 * Shows one help document at a time, with a switch between the documents and a dropdown of
 * chapters. The built-in Chinese or English text shows at once, and the text for a downloaded
 * language takes its place when it arrives. Either goes through prepareHelp, which fills in the
 * keys in force, and the result feeds both the chapter list and the page.
 */
import guideEnglish from '@lumivane/core/guide/all.en.md?raw';
import guideChinese from '@lumivane/core/guide/all.zh.md?raw';
import { getLang, mt, tx } from '@lumivane/core/i18n';
import { useEffect, useMemo, useRef, useState } from 'react';
import { Picker, Segments } from '../../kit/controls/index.ts';
import { ownBindings } from '../../kit/shortcuts/index.ts';
import { MarkdownView } from '../../text/markdown/index.ts';
import { helpDoc } from './chosen-doc.ts';
import { type HelpTexts, loadHelpTexts } from './load-texts.ts';
import { prepareHelp } from './prepare.ts';
import syncEnglish from './sync.en.md?raw';
import syncChinese from './sync.zh.md?raw';

const DOCS = [
  { id: 'guide', name: () => tx('使用说明'), text: () => mt(guideChinese, guideEnglish) },
  { id: 'sync', name: () => tx('多台设备与备份'), text: () => mt(syncChinese, syncEnglish) },
] as const;

/** The help documents, one at a time. */
export function HelpDocs() {
  const chosen = helpDoc.use();
  const bindings = ownBindings.use();
  const [loaded, setLoaded] = useState<HelpTexts | null>(null);
  const [lacking, setLacking] = useState(false);
  useEffect(() => {
    let shown = true;
    // A null answer, as for Chinese and English, leaves the built-in text in place. Only a
    // rejected load brings up the note.
    loadHelpTexts(getLang()).then(
      (texts) => shown && setLoaded(texts),
      () => shown && setLacking(true),
    );
    return () => {
      shown = false;
    };
  }, []);
  // A stored id that matches no document falls back to the guide.
  const doc = DOCS.find(({ id }) => id === chosen) ?? DOCS[0];
  const source = loaded?.[doc.id] ?? doc.text();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text names the keys in force
  const text = useMemo(() => prepareHelp(source), [source, bindings]);
  const section = useRef<HTMLElement>(null);
  // A chapter's place in this list is also its index among the h2 elements of the section, which
  // is how the dropdown finds where to scroll.
  const chapters = text.match(/^## .+/gm) ?? [];
  return (
    <section className="help-docs" ref={section}>
      <div className="help-head">
        <Segments
          label={tx('帮助')}
          value={doc.id}
          options={DOCS.map(({ id, name }) => ({ value: id, label: name() }))}
          onChange={(id) => helpDoc.set(id)}
        />
        <Picker
          title={tx('章节')}
          value=""
          options={[
            { value: '', label: tx('章节') },
            ...chapters.map((line, at) => ({ value: String(at), label: line.slice(3) })),
          ]}
          onChange={(at) => at && section.current?.querySelectorAll('h2')[Number(at)]?.scrollIntoView()}
        />
      </div>
      {lacking && <p className="help-note">{tx('帮助目前只有中文和英文。')}</p>}
      <MarkdownView text={text} />
    </section>
  );
}
