import guideEnglish from '@lumivane/core/guide/all.en.md?raw';
import guideChinese from '@lumivane/core/guide/all.zh.md?raw';
import { getLang, mt, tx } from '@lumivane/core/i18n';
import { useEffect, useMemo, useState } from 'react';
import { Segments } from '../../kit/controls/index.ts';
import { ownBindings } from '../../kit/shortcuts/index.ts';
import { MarkdownView } from '../../text/markdown/index.ts';
import { helpDoc } from './chosen-doc.ts';
import { type HelpTexts, loadHelpTexts } from './load-texts.ts';
import { prepareHelp } from './prepare.ts';
import syncEnglish from './sync.en.md?raw';
import syncChinese from './sync.zh.md?raw';

const DOCS = [
  { id: 'sync', name: () => tx('多台设备与备份'), text: () => mt(syncChinese, syncEnglish) },
  { id: 'guide', name: () => tx('使用说明'), text: () => mt(guideChinese, guideEnglish) },
] as const;

/** The help documents, one at a time. */
export function HelpDocs() {
  const chosen = helpDoc.use();
  const bindings = ownBindings.use();
  const [loaded, setLoaded] = useState<HelpTexts | null>(null);
  useEffect(() => {
    let shown = true;
    loadHelpTexts(getLang()).then(
      (texts) => shown && setLoaded(texts),
      () => {},
    );
    return () => {
      shown = false;
    };
  }, []);
  const doc = DOCS.find(({ id }) => id === chosen) ?? DOCS[0];
  const source = loaded?.[doc.id] ?? doc.text();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text names the keys in force
  const text = useMemo(() => prepareHelp(source), [source, bindings]);
  return (
    <section className="help-docs">
      <Segments
        label={tx('帮助')}
        value={doc.id}
        options={DOCS.map(({ id, name }) => ({ value: id, label: name() }))}
        onChange={(id) => helpDoc.set(id)}
      />
      <MarkdownView text={text} />
    </section>
  );
}
