/*
 * Offers the samples in the settings: one button opens the short text with its map, the other
 * belongs to the sample sets. Opening runs in order, from the switch of mode through the sample to
 * closing the settings.
 */
import { tx } from '@lumivane/core/i18n';
import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { switchMode, useAppStore } from '../../../frame/app/index.ts';
import { Row, Section } from '../../../kit/controls/index.ts';
import { SampleSetsButton } from '../download-samples/SampleSetsButton.tsx';
import { openSample } from '../sample/open-sample.ts';

/** The examples that an empty library offers, for whoever wants to see them later. */
export function SampleSection() {
  const [busy, setBusy] = useState(false);
  const show = async () => {
    setBusy(true);
    const { mode, patch } = useAppStore.getState();
    if (mode !== 'reading') switchMode('reading');
    await openSample();
    // `openSample` turns its own failures into a toast and still resolves, so the settings close
    // in that case too.
    patch({ settingsOpen: false });
  };
  return (
    <Section title={tx('示例')}>
      <Row label={tx('一份短文，和从它做出来的脑图')}>
        <button type="button" className="btn s" disabled={busy} onClick={() => void show()}>
          <Sparkles size={15} aria-hidden />
          {tx('看看示例')}
        </button>
      </Row>
      <Row label={tx('四个集合：茶、桥、识谱和星空')}>
        <SampleSetsButton />
      </Row>
    </Section>
  );
}
