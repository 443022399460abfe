// Stands in for the application's translation functions inside Pi, where there is no dictionary.
export const mt = (chinese: string, other: string): string => (process.env.LUMIVANE_LANG === 'zh' ? chinese : other);

export const tx = (text: string): string => text;
