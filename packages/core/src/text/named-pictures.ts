/** The address of a picture that a text only names, wherever it lies in its set. */
export const addressOfNamed = (name: string): string => `[[${name}]]`;

export const nameInAddress = (address: string): string | undefined => /^\[\[(.+)\]\]$/.exec(address)?.[1];
