/*
 * Defers importing each sheet's module, naming the export to take.
 */
import { later } from '../frame/later';

export const TerminalSheet = later(() => import('./TerminalSheet'), 'TerminalSheet');
export const AgentTerminalSheet = later(() => import('./AgentTerminalSheet'), 'AgentTerminalSheet');
