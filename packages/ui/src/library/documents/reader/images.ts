import { type DocReading, sectionElement, sectionText } from './reader.ts';

/** How many characters of its section stand before a picture. */
export function offsetOfImage(reading: DocReading, image: HTMLImageElement): number | undefined {
  const section = Number(image.closest<HTMLElement>('.doc-section')?.dataset.section);
  const { parentNode } = image;
  return parentNode ? sectionText(reading, section)?.offsetOf(parentNode, indexOf(parentNode, image)) : undefined;
}

const indexOf = ({ childNodes }: Node, child: ChildNode): number => Array.prototype.indexOf.call(childNodes, child);

/** The picture that has so many characters before it. */
export const imageAt = (reading: DocReading, section: number, at: number): HTMLImageElement | undefined =>
  [...(sectionElement(reading, section)?.querySelectorAll('img') ?? [])].find(
    (image) => offsetOfImage(reading, image) === at,
  );
