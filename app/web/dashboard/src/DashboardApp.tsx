/*
 * Nests the dashboard's shell inside the sidebar provider, and that inside the theme provider.
 */
import { AppShell } from './frame/AppShell.tsx';
import { SidebarProvider } from './frame/SidebarProvider.tsx';
import { ThemeProvider } from './frame/ThemeProvider.tsx';

export function DashboardApp() {
  return (
    <ThemeProvider>
      <SidebarProvider>
        <AppShell />
      </SidebarProvider>
    </ThemeProvider>
  );
}
