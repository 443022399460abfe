import { useAssetUrl } from '../../../frame/app/index.ts';

/** Height by width of the pictures that this page has shown, so that a card keeps its size when it comes back. */
const shapes = new Map<string, number>();

interface CardPictureProps {
  set: string;
  path: string;
  /** Only keeps the picture's place. */
  still?: boolean;
}

/** A picture of a card, in the card's width. */
export function CardPicture({ set, path, still = false }: CardPictureProps) {
  const url = useAssetUrl(still ? null : set, path);
  const shape = shapes.get(`${set}/${path}`);
  return (
    <div className="card-picture" style={{ aspectRatio: shape ? `1 / ${shape}` : '4 / 1' }}>
      {url && (
        <img
          src={url}
          alt=""
          draggable={false}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight, parentElement } }) => {
            if (!naturalWidth || !naturalHeight || !parentElement) return;
            shapes.set(`${set}/${path}`, naturalHeight / naturalWidth);
            parentElement.style.aspectRatio = `${naturalWidth} / ${naturalHeight}`;
          }}
        />
      )}
    </div>
  );
}
