import { joinPath, parentOf } from '@lumivane/core/library';
import { texPicturePaths } from '@lumivane/core/text';
import { useAppStore } from '../../frame/app/index.ts';

const SHOWN = /\.(?:png|jpe?g|svg|gif|webp)$/i;

/** Where a TeX source lies. */
export interface TexPlace {
  set: string;
  path: string;
}

/**
 * Shows the pictures that lie beside a source in place of their names. The names stay in the text, in which cards count
 * their places.
 */
export async function placePictures(root: ParentNode, source: string, { set, path }: TexPlace): Promise<void> {
  const { vault } = useAppStore.getState();
  const names = root.querySelectorAll<HTMLElement>('.tex-picture:not(.tex-named)');
  if (!vault || names.length === 0) return;
  const folders = new Map<string, Promise<Set<string>>>();
  const filesIn = (folder: string) => {
    const listing =
      folders.get(folder) ??
      vault.fs.list(joinPath(set, folder)).then(
        (entries) => new Set(entries.map(({ name }) => joinPath(folder, name))),
        () => new Set<string>(),
      );
    folders.set(folder, listing);
    return listing;
  };
  for (const name of names)
    for (const written of texPicturePaths(name.textContent, source).filter((place) => SHOWN.test(place))) {
      const place = joinPath(parentOf(path), written);
      if (!(await filesIn(parentOf(place))).has(place)) continue;
      const image = name.ownerDocument.createElement('img');
      image.alt = name.textContent;
      image.dataset.rel = place;
      name.before(image);
      name.classList.add('tex-named');
      break;
    }
}
