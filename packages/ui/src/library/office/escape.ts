const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** A text as HTML, with its line breaks. For the workers, which can't load the kit. */
export const textToHtml = (text: string): string => text.replace(/[&<>"]|\r?\n/g, (sign) => ENTITIES[sign] ?? '<br>');
