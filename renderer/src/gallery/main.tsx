/** Every component in every state, and the frame with a sample application in it (`/gallery#session`). */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { Gallery } from './Gallery';
import { SampleApplication } from './scenes/SampleApplication';
import './gallery.css';

const scene = location.hash.slice(1);
window.addEventListener('hashchange', () => location.reload());

const root = document.getElementById('root') as HTMLElement;
root.style.removeProperty('visibility'); // the document hides it until it knows of a project

createRoot(root).render(<StrictMode>{scene ? <SampleApplication scene={scene} /> : <Gallery />}</StrictMode>);
