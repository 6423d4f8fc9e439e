import type { RepositoryGroup } from '../../protocol/settings/backend.ts';
import { pathSegments } from '../../protocol/workspace/workbench.ts';

/** What stands beside the names of projects that are named alike, by their ids: the folder above each, or as many of
 *  those above as tell it from the others. */
export function projectPlaces(repositories: RepositoryGroup[]): ReadonlyMap<string, string> {
  const byName = new Map<string, RepositoryGroup[]>();
  for (const repository of repositories) {
    // A Mac spells the letters of a name in another way, and it looks the same.
    const name = repository.name.normalize();
    const alike = byName.get(name);
    if (alike) alike.push(repository);
    else byName.set(name, [repository]);
  }
  return new Map([...byName.values()].filter(({ length }) => length > 1).flatMap(placesIn));
}

/** In running text. */
export const nameWithPlace = (name: string, place?: string) => (place ? `${name} (${place})` : name);

function placesIn(repositories: RepositoryGroup[]): [string, string][] {
  const foldersAbove = repositories.map(({ workspaceRoot }) =>
    pathSegments(workspaceRoot.normalize()).slice(0, -1),
  );
  const lastOf = (folders: string[], count: number) => folders.slice(-count).join('/') || '/';
  return repositories.map(({ id }, index) => {
    const own = foldersAbove[index]!;
    const isShared = (count: number) =>
      foldersAbove.filter(folders => lastOf(folders, count) === lastOf(own, count)).length > 1;
    let count = 1;
    while (count < own.length && isShared(count)) count += 1;
    return [id, lastOf(own, count)];
  });
}
