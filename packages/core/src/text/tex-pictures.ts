/** In the order in which TeX looks for a picture that is named without its ending. */
const ENDINGS = ['png', 'pdf', 'jpg', 'jpeg', 'eps', 'svg', 'gif', 'webp'];
const HAS_ENDING = new RegExp(`\\.(?:${ENDINGS.join('|')})$`, 'i');
const INCLUDED = /\\includegraphics\s*\*?\s*(?:\[[^\]]*\]\s*)*\{([^{}]+)\}/g;
const FOLDERS = /\\graphicspath\s*\{((?:\s*\{[^{}]*\})+)\s*\}/g;

/** Pictures lie beside their source or below it; what is named elsewhere is none of them. */
const isBeside = (path: string): boolean => !/^(?:[/\\~]|[a-z]:)|(?:^|[/\\])\.\.(?:[/\\]|$)|[\0\n]/i.test(path);

/** Where the picture of this name may lie, seen from the folder of the TeX source that shows it. */
export function texPicturePaths(name: string, source: string): string[] {
  const folders = [...source.matchAll(FOLDERS)].flatMap(([, list = '']) => [...list.matchAll(/\{([^{}]*)\}/g)]);
  const written = name.trim().replace(/^"(.*)"$/, '$1');
  return ['', ...folders.map(([, folder = '']) => folder.trim().replace(/(?<=[^/])$/, '/'))]
    .flatMap((folder) =>
      (HAS_ENDING.test(written) ? [''] : ENDINGS).map((end) => folder + written + (end && `.${end}`)),
    )
    .map((path) => path.replace(/(^|\/)(?:\.\/)+/g, '$1'))
    .filter(isBeside);
}

/** The names of the pictures that a TeX source shows. */
export const texPictureNames = (source: string): string[] => [
  ...new Set([...source.matchAll(INCLUDED)].map(([, name = '']) => name)),
];
