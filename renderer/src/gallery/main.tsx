/** Every component in every state, and the frame with a sample application in it (`/gallery#session`). */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { Gallery } from './Gallery';
import { SampleApplication } from './scenes/SampleApplication';
import './gallery.css';

const scene = location.hash.slice(1);
window.addEventListener('hashchange', () => location.reload());

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>{scene ? <SampleApplication scene={scene} /> : <Gallery />}</StrictMode>,
);
