const hex = (lane: number) => (lane >>> 0).toString(16).padStart(8, '0');

/** A 64-bit hash as 16 hexadecimal digits: cyrb53 with both lanes kept. Not for secrets. */
export function hashText(text: string): string {
  let low = 3735928559;
  let high = 1103547991;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    low = Math.imul(low ^ unit, 2654435761);
    high = Math.imul(high ^ unit, 1597334677);
  }
  low = Math.imul(low ^ (low >>> 16), 2246822507) ^ Math.imul(high ^ (high >>> 13), 3266489909);
  high = Math.imul(high ^ (high >>> 16), 2246822507) ^ Math.imul(low ^ (low >>> 13), 3266489909);
  return hex(high) + hex(low);
}
