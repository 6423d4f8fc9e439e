/** So that typing replaces what the field holds. */
export function focusAll(input: HTMLInputElement | null) {
  input?.focus();
  input?.select();
}
