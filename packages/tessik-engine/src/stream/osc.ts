/** A text in OSC ends with a zero, and fills whole groups of four bytes. */
const text = (value: string) => {
  const bytes = Buffer.from(value);
  return Buffer.concat([bytes, Buffer.alloc(4 - (bytes.length % 4))]);
};

/** One message of Open Sound Control. Whole numbers go as `i`, given as bigint; all others as `f`. */
export function oscMessage(address: string, ...values: (number | bigint)[]): Buffer {
  const types = values.map((value) => (typeof value === 'bigint' ? 'i' : 'f')).join('');
  const data = values.map((value) => {
    const bytes = Buffer.alloc(4);
    if (typeof value === 'bigint') bytes.writeInt32BE(Number(value));
    else bytes.writeFloatBE(value);
    return bytes;
  });
  return Buffer.concat([text(address), text(`,${types}`), ...data]);
}
