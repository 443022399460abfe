/*
 * Shows the settings for the cards' fonts and text size, with a sample above them. Each script's
 * picker is built from the catalogue, from what this computer has and from what has been
 * downloaded. Choosing a font that is not here yet downloads it first and switches afterwards.
 * Progress and errors come from the download store, so they outlive this component, and the
 * pickers are disabled while a download runs.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { fontMissing } from '../../kit/appearance/index.ts';
import { PickerRow, RangeSlider, Row, Section } from '../../kit/controls/index.ts';
import { downloadSite } from '../../kit/download-site/index.ts';
import { CHOICES, choiceOf, FONTS, type FontChoice, SCRIPTS, type Script } from './catalogue.ts';
import { downloadFont, findDownloadedFonts, useFontDownloads } from './font-files.ts';
import { CARD_SIZE, cardFonts, chooseFont, setCardSize } from './settings.ts';

const NAMES: Record<Script, () => string> = {
  latin: () => tx('拉丁字母'),
  zh: () => tx('中文字体'),
  ja: () => tx('日文字体'),
  ko: () => tx('韩文字体'),
  cyr: () => tx('西里尔字母'),
};

/**
 * Kept outside the component, so the cancel button still reaches a running download after the
 * section was closed and opened again. One is enough, as the pickers are locked meanwhile.
 */
let cancelling: AbortController | undefined;

/** Other scripts are in every computer's fonts, whatever their names. */
const TESTED: readonly Script[] = ['zh', 'ja', 'ko'];

/** Whether the computer has none of the fonts that a choice names. */
function isMissing(script: Script, { css, dl }: FontChoice): boolean {
  // A font with a download is never called missing; it is offered for fetching instead.
  if (dl !== undefined || !TESTED.includes(script)) return false;
  // One installed family is enough. Quotes are stripped because the names are written as in CSS.
  return css.split(',').every((family) => fontMissing(family.trim().replaceAll('"', '')));
}

/** A font that must be fetched is chosen when it is here. */
async function choose(script: Script, id: string): Promise<void> {
  const { dl } = choiceOf(script, id);
  if (dl !== undefined && !useFontDownloads.getState().have.includes(dl)) {
    cancelling = new AbortController();
    // The error is swallowed here because the check below settles the outcome: after a failure or
    // a cancel the font is not in the list, and the earlier choice stays.
    await downloadFont(dl, cancelling.signal).catch(() => {});
    if (!useFontDownloads.getState().have.includes(dl)) return;
  }
  chooseFont(script, id);
}

export default function CardFontsSection() {
  const { selection, size } = cardFonts.use();
  // While nothing has been received, the progress bar below gets no value and so shows as
  // indeterminate.
  const { busy, got, total, error, have } = useFontDownloads();
  const site = downloadSite.use();
  const canFetch = useAppStore(({ platform }) => platform?.fonts !== undefined) || site !== '';
  // Void drops the promise, since an effect may return nothing but a cleanup function.
  useEffect(() => void findDownloadedFonts(), []);

  // Gives one option or none for each choice; a font that this computer lacks stays in the list,
  // marked as such.
  const options = (script: Script) =>
    CHOICES[script].flatMap((choice) => {
      const { id, label, dl } = choice;
      if (isMissing(script, choice)) return [{ value: id, label: tx('{name}，这台电脑没有', { name: label() }) }];
      // The selected font is listed even if its file is gone, so the picker's value has an option
      // to match. Another font that needs a download is left out when there is no way to fetch it.
      if (dl === undefined || have.includes(dl) || id === selection[script]) return [{ value: id, label: label() }];
      return canFetch ? [{ value: id, label: tx('{name}（需下载）', { name: label() }) }] : [];
    });
  return (
    <Section title={tx('卡片字体')}>
      <div className="row font-sample">
        <strong>{tx('天空为什么是蓝的')}</strong>
        <span>{tx('阳光穿过大气，蓝光散射得最多。Rayleigh, 1871')}</span>
      </div>
      {SCRIPTS.map((script) => (
        <PickerRow
          key={script}
          label={NAMES[script]()}
          value={selection[script]}
          options={options(script)}
          disabled={busy !== null}
          onChange={(id) => void choose(script, id)}
        />
      ))}
      {busy !== null && (
        <Row label={tx('正在下载 {name}…', { name: choiceOf(FONTS[busy]!.script, busy).label() })}>
          <progress value={got || undefined} max={total} />
          <button type="button" className="btn s" onClick={() => cancelling?.abort()}>
            {tx('取消')}
          </button>
        </Row>
      )}
      {error !== null && (
        <div className="row font-error" role="alert">
          {error}
        </div>
      )}
      <Row label={tx('字号')} note={`${size} px`}>
        <RangeSlider
          aria-label={tx('字号')}
          min={CARD_SIZE.min}
          max={CARD_SIZE.max}
          ticks={9}
          value={size}
          onChange={setCardSize}
          onDoubleClick={() => setCardSize(CARD_SIZE.usual)}
        />
      </Row>
    </Section>
  );
}
