import { create } from 'zustand';

export const useOpenImage = create<{ image: HTMLImageElement | null }>()(() => ({ image: null }));

/** Shows a picture of the page large. */
export const openImage = (image: HTMLImageElement): void => useOpenImage.setState({ image });

export const closeImage = (): void => useOpenImage.setState({ image: null });
