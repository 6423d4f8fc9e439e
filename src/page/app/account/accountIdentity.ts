import type { BackendUser } from '../../../protocol/settings/backend.ts';
import { trimmedText } from '../../../protocol/values/values.ts';

// Who is signed in, from whatever the service tells of them.

interface AccountIdentity {
  displayName: string;
  initials: string;
  avatarUrl?: string;
}

const PICTURE_FIELDS = ['avatarUrl', 'avatar_url', 'picture', 'imageUrl', 'image_url'];

export function accountIdentity(user: BackendUser | undefined): AccountIdentity {
  const displayName = trimmedText(user?.name) || nameFromEmail(trimmedText(user?.email)) || 'Orvanteel user';
  return {
    displayName,
    initials: initialsOf(displayName),
    avatarUrl: PICTURE_FIELDS.map(field => trimmedText(user?.[field])).find(isUsableAvatarUrl),
  };
}

function nameFromEmail(email: string): string {
  const pieces = email
    .split('@')[0]!
    .split(/[._-]+/)
    .filter(Boolean);
  return pieces
    .map(piece => {
      const [first, ...rest] = piece;
      return first!.toUpperCase() + rest.join('');
    })
    .join(' ');
}

function initialsOf(name: string): string {
  const pieces = name.split(/\s+/).filter(Boolean);
  const ends = pieces.length > 1 ? [pieces[0]!, pieces.at(-1)!] : pieces;
  return ends.map(([first]) => first!.toUpperCase()).join('');
}

function isUsableAvatarUrl(url: string): boolean {
  return /^(https?:\/\/|data:image\/)/i.test(url);
}
