type Translate = (address: string) => string;

let translate: Translate = (address) => address;

/** Called once by the page's adapter, before anything is drawn. */
export function setPageAddresses(toPage: Translate): void {
  translate = toPage;
}

/**
 * What the document or a fetch can load for an address as the application writes it, such as `kq-media://vault/…`.
 * Use the result at once and store the original: it holds for this run only.
 */
export const toPageAddress = (address: string): string => translate(address);

/** An address that holds the bytes themselves. */
export const dataAddress = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
