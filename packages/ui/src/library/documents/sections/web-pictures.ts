const WEB = /^\s*(?:https?:)?\/\//i;
const SVG = 'http://www.w3.org/2000/svg';

/** An escape could spell any of the others. */
const LOADING_STYLE = /\\|url|image|src/i;

function loads({ namespaceURI, localName }: Element, { localName: name, value }: Attr): boolean {
  if (name === 'src' || (name === 'href' && namespaceURI === SVG && localName !== 'a')) return WEB.test(value);
  return name === 'style' ? LOADING_STYLE.test(value) : /url\s*\(/i.test(value) && value.includes('//');
}

/**
 * Takes out what would load from the network as soon as it is in the page: its address may carry something out. The
 * elements stay, so that the text's places do. Tells whether there was any.
 */
export function holdWebPictures(root: HTMLElement): boolean {
  let held = false;
  for (const element of root.querySelectorAll('*')) {
    for (const attribute of [...element.attributes]) {
      if (!loads(element, attribute)) continue;
      element.removeAttributeNode(attribute);
      held = true;
    }
  }
  return held;
}
