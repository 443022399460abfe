/*
 * Draws a card's picture as a button, disabled while its asset URL is null; a press hands the
 * rendered `img` element itself to the image viewer, or does nothing when there is none.
 */
import { tx } from '@lumivane/core/i18n';
import { useAssetUrl } from '../../frame/app/index.ts';
import { openImage } from '../image-viewer/index.ts';

/** A picture of a card; pressing it shows it large. */
export function CardImage({ set, path }: { set: string; path: string }) {
  const url = useAssetUrl(set, path);
  return (
    <button
      type="button"
      className="insp-picture"
      title={tx('看大图')}
      disabled={url === null}
      onClick={(event) => {
        const image = event.currentTarget.querySelector('img');
        if (image) openImage(image);
      }}
    >
      {url && <img src={url} alt="" data-src={path} />}
    </button>
  );
}
