import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { storedJson } from '../../kit/storage/storedJson.ts';

// In which order the user has put the projects: their ids.

/** Anything unreadable counts as no order at all. */
export function readProjectOrder(stored: string | null): string[] {
  const value = storedJson(stored);
  return Array.isArray(value) ? value.filter(id => typeof id === 'string') : [];
}

/** New projects go to the top, and those that are gone leave. The same list when nothing changes. */
export function reconcileProjectOrder(order: string[], repositories: RepositoryGroup[]): string[] {
  // Most likely they haven't been loaded yet.
  if (repositories.length === 0) return order;
  const ids = new Set(repositories.map(({ id }) => id));
  const known = new Set(order);
  const next = [...[...ids].filter(id => !known.has(id)), ...order.filter(id => ids.has(id))];
  const isSame = next.length === order.length && next.every((id, index) => id === order[index]);
  return isSame ? order : next;
}

export function sortRepositoriesByProjectOrder(
  repositories: RepositoryGroup[],
  order: string[],
): RepositoryGroup[] {
  const positions = new Map(order.map((id, index) => [id, index]));
  const positionOf = ({ id }: RepositoryGroup) => positions.get(id) ?? Number.MAX_SAFE_INTEGER;
  return repositories.toSorted((left, right) => positionOf(left) - positionOf(right));
}

/** Puts a project right before another, or right after it. */
export function moveProjectInOrder(order: string[], id: string, target: string, after: boolean): string[] {
  const others = order.filter(each => each !== id);
  const index = others.indexOf(target);
  if (id === target || index < 0) return order;
  return others.toSpliced(after ? index + 1 : index, 0, id);
}
