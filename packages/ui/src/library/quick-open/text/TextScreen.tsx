import type { QuickFile } from '@lumivane/core/channels';
import { nameInAddress } from '@lumivane/core/text';
import { useEffect, useReducer, useState } from 'react';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { toPageAddress } from '../../../kit/platform/index.ts';
import type { NotePlace } from '../../../text/editor/index.ts';
import { WebPicturesBar } from '../../reading/index.ts';
import { allSaved } from '../closing.ts';
import type { QuickScreenProps } from '../screens.ts';
import { PlainMdEditor } from './PlainMdEditor.tsx';

/** Base font sizes, from which the editor takes three pixels. */
const NOTE = 19;
const TEXT = 17;

/** Pictures beside a note are served from an address below the note's own. */
const picturesOf = ({ url, fromAgent }: QuickFile): NotePlace => ({
  webImages: !fromAgent,
  async imageAddress(source) {
    // Only pictures that the file refers to are served.
    await allSaved();
    const path = (nameInAddress(source) ?? source).split('/').map((part) => encodeURIComponent(part));
    return toPageAddress(`${url.replace(/\/file\/[^/]*$/, '/rel/')}${path.join('/')}`);
  },
});

const hasWebPictures = (text: string): boolean => /!\[|<img/i.test(text) && /https?:/i.test(text);

interface Heard {
  text: string | null;
  revision: number;
}

const withText = ({ revision }: Heard, text: string): Heard => ({ text, revision: revision + 1 });

/** A text file in its editor. */
export default function TextScreen({ quickMd, id, file, onError }: QuickScreenProps) {
  const [{ text, revision }, setText] = useReducer(withText, { text: null, revision: 0 });
  const [place] = useState(() => picturesOf(file));

  const [held, setHeld] = useState(file.kind === 'md' && file.fromAgent);
  const loadPictures = () => {
    place.webImages = true;
    for (const picture of document.querySelectorAll<HTMLElement>('.note-editor [data-held]')) picture.click();
    setHeld(false);
  };

  useEffect(() => {
    const stop = quickMd.onChanged((changed, now) => {
      if (changed === id && now !== null) setText(now);
    });
    quickMd.read(id).then(
      (read) => setText(read.text),
      (error) => onError(cleanErrorText(error)),
    );
    return stop;
  }, [quickMd, id, onError]);

  if (text === null) return null;
  return (
    <>
      <PlainMdEditor
        value={text}
        revision={revision}
        name={file.name}
        onSave={(typed, former) => quickMd.write(id, typed, former)}
        size={file.kind === 'md' ? NOTE : TEXT}
        place={place}
      />
      {held && hasWebPictures(text) && <WebPicturesBar onLoad={loadPictures} />}
    </>
  );
}
