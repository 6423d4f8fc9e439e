/** Some programs put a variable's value in the place of such a text. */
export function hasSubstitution(text: string): boolean {
  return /\$\{[^]*?\}|\$[A-Za-z_]/.test(text);
}

export function hasControlCharacter(text: string): boolean {
  return /[\0-\x1f\x7f]/.test(text);
}
