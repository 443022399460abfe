/** The name by which a link such as `#how-it-works` means a heading. */
export const headingName = (heading: Element): string => linkToHeading(heading.textContent ?? '');

export const linkToHeading = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');
