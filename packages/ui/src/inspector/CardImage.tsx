import { useAssetUrl } from '../markdown/index.ts';

/** A picture of a card. A click shows it large, as for every picture in content. */
export function CardImage({ set, path }: { set: string; path: string }) {
  const url = useAssetUrl(set, path);
  return <div className="insp-picture">{url && <img className="content-image" src={url} alt="" />}</div>;
}
