import type { ComponentType } from 'react';
import { ControllerView } from '../controller/ControllerView.tsx';
import { AccountView } from './account/AccountView.tsx';
import { ContactsView } from './ContactsView.tsx';
import { HomeView } from './HomeView.tsx';
import { SettingsView } from './SettingsView.tsx';
import { TeamsView } from './TeamsView.tsx';
import { UsersView } from './UsersView.tsx';
import './views.css';

/** Each view by its path below `/dashboard`. */
const VIEWS: Record<string, ComponentType> = {
  '': HomeView, // where the server doesn't show the workspace
  '/home': HomeView,
  '/teams': TeamsView,
  '/users': UsersView,
  '/contacts': ContactsView,
  '/account': AccountView,
  '/settings': SettingsView,
  '/controller': ControllerView,
};

/** The view of an address; undefined when there is none. */
export const viewAt = (pathname: string) => VIEWS[pathname.replace(/^\/dashboard/, '').replace(/\/$/, '')];
