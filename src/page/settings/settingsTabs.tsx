/*
 * Pairs each settings tab id with its label, its icon and the component that draws its content.
 * The array is plain data: whoever renders it passes SettingsTabProps to the chosen Content.
 */
import type { ComponentType } from 'react';
import {
  BookOpenText,
  Bot,
  CreditCard,
  Plug,
  Server,
  SlidersHorizontal,
  type LucideIcon,
} from 'lucide-react';
import { GeneralSettings } from './GeneralSettings.tsx';
import { IntegrationsSettings } from './IntegrationsSettings.tsx';
import { ModelsSettings } from './ModelsSettings.tsx';
import { PlanSettings } from './PlanSettings.tsx';
import { LibrarySettings } from './library/LibrarySettings.tsx';
import { McpServersSettings } from './mcp/McpServersSettings.tsx';
import type { SettingsTabProps } from './SettingsScreen.ts';
import type { SettingsTabId } from './settingsState.ts';

interface SettingsTab {
  id: SettingsTabId;
  label: string;
  icon: LucideIcon;
  /**
   * Capitalised because JSX reads a lower-case tag as the name of a built-in element.
   */
  Content: ComponentType<SettingsTabProps>;
}

/**
 * An id outside SettingsTabId fails to compile here, but an id without a row does not, so a new
 * tab needs both.
 */
export const settingsTabs: SettingsTab[] = [
  { id: 'general', label: 'General', icon: SlidersHorizontal, Content: GeneralSettings },
  { id: 'models', label: 'Models', icon: Bot, Content: ModelsSettings },
  { id: 'integrations', label: 'Integrations', icon: Plug, Content: IntegrationsSettings },
  { id: 'mcp', label: 'MCP', icon: Server, Content: McpServersSettings },
  { id: 'library', label: 'Rules + Skills + Commands', icon: BookOpenText, Content: LibrarySettings },
  { id: 'plan', label: 'Plan & Package', icon: CreditCard, Content: PlanSettings },
];
