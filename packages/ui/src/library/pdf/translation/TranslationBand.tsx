/*
 * Shows one translation as a band among the pages and keeps the band's height in line with its
 * text. The outer box has the height that the layout gave it, while the inner one grows freely and
 * is measured. A differing measurement goes back into the store through `changeInserts`, and the
 * new layout returns as props. Loading bands show only an ellipsis and are neither measured nor
 * closable.
 */
import './translation.css';
import { tx } from '@lumivane/core/i18n';
import { spaceCjk } from '@lumivane/core/math';
import { X } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { IconButton } from '../../../kit/controls/index.ts';
import { MarkdownCard } from '../../../text/markdown/index.ts';
import { useTrSettings } from '../../../text/translation/index.ts';
import { changeInserts } from '../navigation/scrolling.ts';
import { useReader } from '../state/reader.ts';
import type { Translated } from '../state/translation.ts';
import { renderTranslatedHtml } from './translated-html.ts';

/**
 * In pixels; letters of a small original are not shrunk below this.
 */
const SMALLEST_LETTERS = 9;
/** A height that is off by less, as a share of the page's, is not worth a new layout. */
const TOLERANCE = 0.003;

interface TranslationBandProps {
  band: Translated;
  height: number;
  pageHeight: number;
  pageWidth: number;
}

/** A translation, lined up under its original. The band takes the height that its text needs. */
export function TranslationBand({ band, height, pageHeight, pageWidth }: TranslationBandProps) {
  const reader = useReader();
  const { trDim } = useTrSettings();
  const content = useRef<HTMLDivElement>(null);
  const { id, h, st, text, tex, md, fs, x0, x1 } = band;
  const html = useMemo(() => ({ __html: md ? '' : renderTranslatedHtml(text, tex) }), [md, text, tex]);
  // Read at the moment of the click, so that bands added or changed since this render are not
  // lost.
  const shown = () => reader.store.getState().translations;

  useEffect(() => {
    const element = content.current;
    if (!element || st === 'loading') return;
    // An observer reports once as soon as it starts, so a fresh text is measured without any
    // resize.
    const watching = new ResizeObserver(() => {
      // The height is a share of the page's, to four decimals: 123 px on a page of 1000 px gives
      // 0.123. With `h` at 0.121 nothing happens, with 0.1 the band is changed. Zero comes from an
      // element that is not laid out and must not collapse the band.
      const measured = Math.round((element.offsetHeight / pageHeight) * 1e4) / 1e4;
      if (measured === 0 || Math.abs(measured - h) <= TOLERANCE) return;
      const { translations } = reader.store.getState();
      changeInserts(reader, {
        translations: translations.map((each) => (each.id === id ? { ...each, h: measured } : each)),
      });
    });
    watching.observe(element);
    return () => watching.disconnect();
  }, [reader, id, h, st, pageHeight]);

  // Shares become pixels here. On a page 800 px high, an `fs` of 0.02 gives 14.72 px, while 0.01
  // would give 7.36 and is raised to 9. `x1` counts from the left edge, hence the subtraction for
  // the right padding.
  const style = {
    fontSize: Math.max(SMALLEST_LETTERS, fs * pageHeight * 0.92),
    paddingLeft: x0 * pageWidth,
    paddingRight: (1 - x1) * pageWidth,
  };
  return (
    <div className="pdf-translation" style={{ height }} aria-busy={st === 'loading'}>
      <div ref={content} className={trDim ? 'pdf-translated dim' : 'pdf-translated'} style={style} tabIndex={-1}>
        {st === 'loading' ? (
          '…'
        ) : md ? (
          <MarkdownCard text={spaceCjk(text, { math: true })} className="md" />
        ) : (
          // biome-ignore lint/security/noDangerouslySetInnerHtml: escaped text and typeset formulas
          <div dangerouslySetInnerHTML={html} />
        )}
      </div>
      {st !== 'loading' && (
        <div className="pdf-band-controls">
          <IconButton
            label={tx('收起译文')}
            onClick={() => changeInserts(reader, { translations: shown().filter((each) => each.id !== id) })}
          >
            <X size={14} aria-hidden />
          </IconButton>
        </div>
      )}
    </div>
  );
}
