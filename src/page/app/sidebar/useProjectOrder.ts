/*
 * Keeps the user's project order in React state, starting from what localStorage holds and writing
 * it back after each change. Every render first reconciles that order with the given repositories,
 * then sorts them by it.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { remember } from '../../kit/storage/remember.ts';
import {
  moveProjectInOrder,
  readProjectOrder,
  reconcileProjectOrder,
  sortRepositoriesByProjectOrder,
} from './projectOrder.ts';

const STORAGE_KEY = 'orvanteel.sidebarProjectOrder';

/** The projects in the order that the user has given them, which survives restarts. */
export function useProjectOrder(repositories: RepositoryGroup[]) {
  const [order, setOrder] = useState(() => readProjectOrder(localStorage.getItem(STORAGE_KEY)));
  const reconciled = reconcileProjectOrder(order, repositories);
  // Setting state while rendering makes React render again at once. This ends because reconciling
  // returns the same array when nothing changes.
  if (reconciled !== order) setOrder(reconciled);
  useEffect(() => remember(localStorage, STORAGE_KEY, JSON.stringify(order)), [order]);

  const projects = useMemo(
    () => sortRepositoriesByProjectOrder(repositories, reconciled),
    [repositories, reconciled],
  );
  const moveProject = useCallback(
    (id: string, target: string, after: boolean) =>
      setOrder(current => moveProjectInOrder(current, id, target, after)),
    [],
  );
  return { projects, moveProject };
}
