import type { ComponentType } from 'react';
import { ControllerView } from '../controller/ControllerView.tsx';

/** Each view by its path below `/dashboard`. */
const VIEWS: Record<string, ComponentType> = {
  '/controller': ControllerView,
};

/** The view of an address; undefined when there is none. */
export const viewAt = (pathname: string) => VIEWS[pathname.replace(/^\/dashboard/, '').replace(/\/$/, '')];
