/*
 * Shows a set's possible covers as a grid of buttons and stores the one that is clicked. The
 * default and the drawn designs go through `choose`, which closes the dialog and then hands the
 * vault either nothing or the SVG as bytes. A picture of the user's own takes another way, through
 * `uploadCover`.
 */
import { tx } from '@lumivane/core/i18n';
import type { SetEntry } from '@lumivane/core/library';
import { useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { Modal } from '../../../kit/controls/index.ts';
import { moveFocus } from '../../sources/index.ts';
import { uploadCover, useCoverUrl } from '../covers/cover-url.ts';
import { coverDesigns, defaultCover } from '../covers/designs.ts';
import { closeShelfDialog as close } from '../open-dialog.ts';

/** Asks for a set's cover: the one by its name, another drawn one, or a picture. */
export function CoverPicker({ set }: { set: SetEntry }) {
  // The function itself is passed, not its result, so the designs are made once per opening and
  // not on every render.
  const [designs] = useState(coverDesigns);
  const current = useCoverUrl(set);
  // A set without a name gets its default cover drawn from its id.
  const name = set.meta.name || set.id;
  // Without an argument the vault gets no picture, which is how the set returns to the cover made
  // from its name.
  const choose = (svg?: string) => {
    // Closes without waiting for the write, so a failure can only be told by a toast.
    close();
    const { vault, showToast } = useAppStore.getState();
    // The engine stores any extension.
    const chosen = svg === undefined ? vault?.setCover(set.id) : vault?.setCover(set.id, encode(svg), 'svg' as never);
    // Without an open vault `chosen` is undefined and nothing happens.
    chosen?.catch((error) => showToast(cleanErrorText(error)));
  };
  return (
    <Modal title={tx('「{name}」的封面', { name })} width={640} onClose={close}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons inside */}
      <div className="cover-list" onKeyDown={(event) => void moveFocus(event, 'button', true)}>
        <button
          type="button"
          className="cover-choice"
          title={tx('按集合名字自动生成')}
          aria-pressed={!set.meta.cover}
          onClick={() => choose()}
        >
          <img src={defaultCover(name)} alt="" />
          {tx('默认')}
        </button>
        {designs.map(({ id, style, palette, svg, url }) => (
          <button
            key={id}
            type="button"
            className="cover-choice"
            title={`${style} · ${palette}`}
            onClick={() => choose(svg)}
          >
            <img src={url} alt="" />
            {`${style} · ${palette}`}
          </button>
        ))}
      </div>
      <div className="modal-actions cover-actions">
        <span>
          {tx('当前：')}
          <img src={current} alt="" />
        </span>
        <button
          type="button"
          className="btn s"
          onClick={() => {
            // Needs only the id, so the dialog can close right after.
            uploadCover(set.id);
            close();
          }}
        >
          {tx('上传图片…')}
        </button>
        <button type="button" className="btn p" onClick={close}>
          {tx('完成')}
        </button>
      </div>
    </Modal>
  );
}

/**
 * Turns the SVG text into UTF-8 bytes, the form in which the cover is handed over.
 */
const encode = (text: string): Uint8Array => new TextEncoder().encode(text);
