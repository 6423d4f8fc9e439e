// The window takes HTML text only from a named policy. This one is for the markup of elements that the page has built
// itself; text from elsewhere must never come here.

interface Policy {
  createHTML(html: string): string;
}

declare const trustedTypes: {
  createPolicy(name: string, rules: { createHTML(html: string): string }): Policy;
};

let policy: Policy | undefined;

export function trustHtml(html: string): string {
  policy ??= trustedTypes.createPolicy('editor-chips', { createHTML: own => own });
  return policy.createHTML(html);
}
