/** A method of the C# classes that write JSON by themselves. */
export const JSON_TEXT_CS = String.raw`
  static string Text(string value) {
    StringBuilder json = new StringBuilder("\"");
    foreach (char c in value ?? "") {
      if (c == '"' || c == '\\') json.Append('\\').Append(c);
      else if (c < ' ') json.Append("\\u").Append(((int)c).ToString("x4", CultureInfo.InvariantCulture));
      else json.Append(c);
    }
    return json.Append('"').ToString();
  }
`;

/** Compiles a class once for the running script. Warnings count as errors there, and C# 5 is the newest it knows. */
export const addType = (source: string): string => `Add-Type -TypeDefinition @'\n${source.trim()}\n'@\n`;
