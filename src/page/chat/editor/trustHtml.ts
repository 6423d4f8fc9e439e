// The window takes HTML text only from a named policy. This one is for the markup of elements that the page has built
// itself; text from elsewhere must never come here.

let policy: TrustedTypePolicy | undefined;

export function trustHtml(html: string): string {
  policy ??= trustedTypes.createPolicy('editor-chips', { createHTML: own => own });
  return policy.createHTML(html);
}
