import { tx } from '@lumivane/core/i18n';
import type { Band } from '@lumivane/core/ink';
import { mergeTexts } from '@lumivane/core/text';
import { type ClipboardEvent, useEffect, useRef } from 'react';
import { cleanErrorText, useAppStore, useSaveOnLeaving } from '../../../frame/app/index.ts';
import { copiedPicture, isComposing, isWindowLeft } from '../../../kit/controls/index.ts';
import { MarkdownCard } from '../../../text/markdown/index.ts';
import { storePicture } from '../../boards/index.ts';
import { useReader, useReaderState } from '../state/reader.ts';
import { changeBand } from './placing.ts';

/** What is typed is saved after a pause of this many milliseconds. */
const PAUSE = 1200;
/** The share of a band's width that its margins leave. */
const TEXT_WIDTH = 0.86;

interface BandTextProps {
  band: Band;
  fontSize: number;
  /** The band's height for so many pixels. */
  heightFor: (pixels: number) => number;
}

/** The words of a band: shown as Markdown, and edited after a click. */
export function BandText({ band, fontSize, heightFor }: BandTextProps) {
  const { set, store } = useReader();
  const editing = useReaderState((state) => state.editedBand === band.id);
  const edit = () => store.setState({ editedBand: band.id });
  if (editing) return <BandEditor band={band} fontSize={fontSize} heightFor={heightFor} />;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button can't hold links and blocks
    <div
      className="pdf-band-text"
      style={{ fontSize }}
      role="button"
      tabIndex={0}
      title={tx('修改留白')}
      onClick={({ target }) => (target as Element).closest('a, button') || edit()}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.target !== event.currentTarget) return;
        event.preventDefault();
        edit();
      }}
    >
      <div className="pdf-band-words">
        {band.text?.trim() ? (
          <MarkdownCard text={band.text} set={set} className="md" webImages />
        ) : (
          <span className="pdf-band-empty">{tx('留白：写字、粘贴图片、$公式$')}</span>
        )}
      </div>
    </div>
  );
}

function BandEditor({ band, fontSize, heightFor }: BandTextProps) {
  const reader = useReader();
  const field = useRef<HTMLTextAreaElement>(null);
  /** The text that the field's changes start from. */
  const base = useRef(band.text ?? '');
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined);

  /** `picture` is the height in pixels of one that was just put in. */
  const save = (picture = 0) => {
    clearTimeout(pause.current);
    const area = field.current;
    if (!area || area.value === base.current) return;
    const [before, typed, needed] = [
      base.current,
      area.value,
      heightFor(picture ? area.parentElement!.offsetHeight + picture : area.offsetHeight),
    ];
    base.current = typed;
    reader.annotate((doc) => {
      // Removed elsewhere meanwhile, the band comes back with what was typed here.
      const bands = doc.bands.some(({ id }) => id === band.id) ? doc.bands : [...doc.bands, band];
      const written = (now: Band) => ({
        ...now,
        text: mergeTexts(before, typed, now.text ?? ''),
        h: Math.max(now.h, needed),
      });
      return { ...doc, bands: bands.map((now) => (now.id === band.id ? written(now) : now)) };
    }, tx('修改留白'));
  };
  const noteTyping = useSaveOnLeaving(() => save());
  const onInput = () => {
    noteTyping();
    clearTimeout(pause.current);
    pause.current = setTimeout(() => save(), PAUSE);
  };

  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.setSelectionRange(base.current.length, base.current.length);
  }, []);
  // What another window wrote shows here as soon as nothing is waiting to be saved.
  useEffect(() => {
    const [area, stored] = [field.current, band.text ?? ''];
    if (!area || area.value !== base.current || area.value === stored) return;
    const { selectionStart, selectionEnd } = area;
    area.value = stored;
    base.current = stored;
    area.setSelectionRange(selectionStart, selectionEnd);
  }, [band.text]);

  const pastePicture = async (event: ClipboardEvent<HTMLTextAreaElement>) => {
    const picture = copiedPicture(event.clipboardData);
    if (!picture) return;
    event.preventDefault();
    try {
      const { src, width, aspect } = await storePicture(reader.set, picture);
      const [area, image] = [field.current, `![](${src})`];
      if (!area) {
        // The writing has ended meanwhile.
        const withImage = (now: Band) => ({ ...now, text: [now.text, image].filter(Boolean).join('\n\n') });
        changeBand(reader, band.id, withImage, tx('修改留白'));
        return;
      }
      area.setRangeText(image, area.selectionStart, area.selectionEnd, 'end');
      save(aspect * Math.min(width, TEXT_WIDTH * area.offsetWidth));
    } catch (error) {
      useAppStore.getState().showToast(cleanErrorText(error));
    }
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the blank below the field belongs to it
    <div
      className="pdf-band-text editing"
      style={{ fontSize }}
      onMouseDown={(event) => event.target !== field.current && event.preventDefault()}
    >
      <textarea
        ref={field}
        className="pdf-band-words"
        data-latex=""
        defaultValue={base.current}
        aria-label={tx('文字留白')}
        placeholder={tx('留白：写字、粘贴图片、$公式$')}
        spellCheck={false}
        onInput={onInput}
        onPaste={pastePicture}
        onBlur={(event) => {
          save();
          if (!isWindowLeft(event)) reader.store.setState({ editedBand: null });
        }}
        onKeyDown={(event) => {
          const isDone = event.key === 'Escape' || (event.key === 'Enter' && (event.metaKey || event.ctrlKey));
          if (!isDone || isComposing(event.nativeEvent)) return;
          event.stopPropagation();
          reader.view.current?.focus({ preventScroll: true });
        }}
      />
    </div>
  );
}
